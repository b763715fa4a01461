/** What the main window asks for. */
export const NavigationIpcChannel = {
  FEEDBACK_OPEN: "feedback-open",
  /** Whether there is a form. */
  HAS_FEEDBACK: "has-feedback",
} as const;

/** Where the main window is sent. */
export const NavigationRendererChannel = {
  /** A `ResourceNavigation`: a link to a vault's content was followed. */
  RESOURCE_NAVIGATION: "mcp:resource:navigate",
  /** A `UrlNavigation`: any other link of the application's scheme was followed. */
  URL_NAVIGATION: "url-navigation",
  /** A `NavigationError`. */
  NAVIGATION_ERROR: "navigation-error",
} as const;

export interface ResourceNavigation {
  /** The link as it was received. */
  readonly uri: string;
}

export interface UrlNavigation {
  /** The link's path. Its host is no part of it. */
  readonly route: string;
  readonly params: Readonly<Record<string, string>>;
  /** Milliseconds since the Unix epoch. */
  readonly timestamp: number;
}

export type NavigationError =
  | { readonly type: "not-found"; readonly url: string }
  | { readonly type: "connection-error"; readonly url: string; readonly message: string };
