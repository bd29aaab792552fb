export async function loadShopCards(): Promise<void> {}
export function wireMarketing(): void {}
