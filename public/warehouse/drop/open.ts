// One delivery: its paper, who pulled it, and what is still to be done.
export async function openDrop(_id: string): Promise<void> {
}

export function wireDrop(): void {
}
