/** The first start: who the user is, where the vault lives, what leaves the computer. */
export const Welcome = () => null;
