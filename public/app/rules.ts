export async function loadWhSettings(): Promise<void> {}
export function wireRules(): void {}
