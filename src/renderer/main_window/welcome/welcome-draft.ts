import { remembered } from "../bridge/remembered.ts";
import type { VaultChoice } from "../vaults/vault-fields.tsx";

interface WelcomeDraft extends Partial<VaultChoice> {
  readonly userName?: string;
}

/** What the user has entered so far: no failure and no restart may lose it. */
export const welcomeDraft = remembered<WelcomeDraft>("welcome-draft", {});

export const keepDraft = (change: WelcomeDraft): void =>
  welcomeDraft.set((draft) => ({ ...draft, ...change }));
