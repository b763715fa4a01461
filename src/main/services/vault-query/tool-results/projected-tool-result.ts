/** What an agent's model reads of an action's answer, and what stays with the application. */
export interface ProjectedToolResult {
  /** The model reads this too: texts from the vault are escaped here as well. */
  readonly structuredContent: Readonly<Record<string, unknown>>;
  readonly text: string;
  /** No model ever sees it. */
  readonly _meta: {
    /** The answer as it was, unless it is a file. */
    readonly canonicalResult?: unknown;
    /** Such as "envelope-strip.v1". */
    readonly projectionVersion: string;
    readonly [detail: string]: unknown;
  };
}
