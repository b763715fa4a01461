/** Why something waits for the user, who can unlock them. */
export const KEYS_ARE_LOCKED = "Your keys are locked since Kestrune was opened.";
