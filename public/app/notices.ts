export async function loadNotices(): Promise<void> {}
export function wireNotices(): void {}
