// The link that a verify leaves for ten seconds takes it back, on a page of its own.
export async function takeBackVerify(): Promise<void> {
}
