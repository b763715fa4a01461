/** In place of the frame while no vault is active. */
export const NoVault = () => null;
