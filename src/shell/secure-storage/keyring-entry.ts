/** Under which names the system's keyring keeps our key. */
export const KEYRING_ENTRY = { service: "Kestrune", username: "secure-storage" } as const;
