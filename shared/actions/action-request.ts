import { z } from "zod";

/** How the window asks for an action. */
export const ActionRequestSchema = z.object({
  actionId: z.string().min(1),
  input: z.unknown().optional(),
  /** Unique, and only needed to cancel the action. */
  requestId: z.string().min(1).optional(),
});
export type ActionRequest = z.input<typeof ActionRequestSchema>;

/** Where the record of an invocation is found that was kept like a run of an agent. */
export interface ActionTrace {
  readonly runId: string;
  readonly invocationId: string;
}

export type ActionAnswer<Data = unknown> = { readonly trace?: ActionTrace } & (
  | { readonly success: true; readonly data: Data }
  | {
      readonly success: false;
      readonly error: {
        /** "input-validation", "renderer-allowlist-denied", "execution", or what the action registry says. */
        readonly type: string;
        readonly message: string;
        /** The gate that refused. */
        readonly gate?: string;
      };
    }
);
