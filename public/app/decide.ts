export async function approveNewAccount(_id: string, _button: HTMLButtonElement): Promise<void> {}
export async function approveLoginRequest(_id: string, _button: HTMLButtonElement): Promise<void> {}
