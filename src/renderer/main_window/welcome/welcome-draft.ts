import { remembered } from "../bridge/remembered.ts";

interface WelcomeDraft {
  readonly name?: string;
  readonly vaultName?: string;
  readonly folder?: string;
}

/** What the user has entered so far: no failure and no restart may lose it. */
export const welcomeDraft = remembered<WelcomeDraft>("welcome", {});

export const keepDraft = (change: WelcomeDraft): void =>
  welcomeDraft.set((draft) => ({ ...draft, ...change }));
