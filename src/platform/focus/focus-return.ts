/** Where the keyboard goes on after a way back. On phones the system knows. */
export function useFocusReturn(_screen: string | undefined) {}
