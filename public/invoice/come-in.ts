// From the person who has signed in to the territory's list, or to the document that the address names.
export function comeIn(): void {}
