export async function checkSetup(): Promise<void> {}
export function wireSetup(): void {}
