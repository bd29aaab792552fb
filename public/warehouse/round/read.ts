// The deliveries that wait, and those that were made.
export function beginRound(): void {
}

export async function loadRound(): Promise<void> {
}
