export function wireRound(): void {
}
