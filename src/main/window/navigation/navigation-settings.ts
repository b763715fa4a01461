export interface NavigationSettings {
  /** Pages of this host always open in a window of their own: `KESTRUNE_CHILD_WINDOW_HOST`. */
  readonly childWindowHost: string | undefined;
  /** Where users tell us what they think: `KESTRUNE_FEEDBACK_URL`. */
  readonly feedbackUrl: string | undefined;
}

export function readNavigationSettings(): NavigationSettings {
  return {
    childWindowHost: process.env.KESTRUNE_CHILD_WINDOW_HOST || undefined,
    feedbackUrl: process.env.KESTRUNE_FEEDBACK_URL || undefined,
  };
}
