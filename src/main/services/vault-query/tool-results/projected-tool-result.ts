import type { PlainRecord } from "../../../../../shared/values.ts";
import type { HasTool } from "../reading/tell-part.ts";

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

/** How models read an action's answers. */
export interface AnswerForModels {
  /**
   * Nothing for what is no answer of the action: it is read as it is, with its texts escaped. What isn't told whole names a
   * tool for the rest, as `tellPart` does, which the reader has to have.
   */
  readonly project: (result: unknown, hasTool: HasTool) => ProjectedToolResult | undefined;
  /**
   * Where both forms of an answer say the same, the application's own models read one of them: whoever pays by token
   * would else pay twice.
   */
  readonly readAs?: "structuredContent" | "text";
  /**
   * Of an action that goes on from an `offset`: the input that gives the rest to a model that had room only for this
   * beginning of the answer, which is JSON. All other actions are asked for less, if they can give that.
   */
  readonly findRest?: (beginning: string, input: PlainRecord) => string;
}
