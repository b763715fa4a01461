import type { ReactNode } from "react";

/** Something that the palette offers. */
export interface Entry {
  /** Unique in the palette. */
  readonly id: string;
  /** Missing where the title has one. */
  readonly icon?: ReactNode;
  readonly title: ReactNode;
  readonly shortcut?: string;
  /** Whether one may want to find something else with the same text afterwards. */
  readonly isFind?: boolean;
  /** It only resembles what was typed: Enter runs it once somebody has chosen it. */
  readonly isGuess?: boolean;
  readonly run: () => void;
  readonly onForget?: () => void;
}

export interface EntryGroup {
  readonly title: string;
  readonly entries: readonly Entry[];
}
