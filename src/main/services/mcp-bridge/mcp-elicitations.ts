import { z } from "zod";

export const ElicitationAnswerSchema = z.object({
  elicitationId: z.string().min(1),
  action: z.enum(["accept", "reject", "cancel"]),
  content: z.record(z.string(), z.unknown()).optional(),
});
export type ElicitationAnswer = z.infer<typeof ElicitationAnswerSchema>;

/** As the protocol words it. */
export type ElicitationResult =
  | { readonly action: "accept"; readonly content: Readonly<Record<string, unknown>> }
  | { readonly action: "decline" };

export class ElicitationError extends Error {
  override readonly name = "ElicitationError";
  readonly kind: "cancel" | "timeout";

  constructor(kind: "cancel" | "timeout", message: string) {
    super(message);
    this.kind = kind;
  }
}

interface PendingElicitation {
  readonly executionId: string;
  readonly resolve: (result: ElicitationResult) => void;
  readonly reject: (error: ElicitationError) => void;
  readonly timer: NodeJS.Timeout;
}

const ONE_HOUR_MS = 3_600_000;

/** Questions that an outside server puts to the user in the middle of a run. */
export class McpElicitations {
  readonly #pending = new Map<string, PendingElicitation>();

  /** Waits for the user. Fails with an `ElicitationError` where there won't be an answer. */
  expectAnswer(
    { elicitationId, executionId }: { readonly elicitationId: string; readonly executionId: string },
    timeoutMs = ONE_HOUR_MS,
  ): Promise<ElicitationResult> {
    const { promise, resolve, reject } = Promise.withResolvers<ElicitationResult>();
    const expire = () => {
      this.#pending.delete(elicitationId);
      reject(new ElicitationError("timeout", "Nobody has answered the MCP elicitation"));
    };
    const timer = setTimeout(expire, timeoutMs).unref();
    this.#pending.set(elicitationId, { executionId, resolve, reject, timer });
    return promise;
  }

  /** Gives the run that has asked; nothing where nobody waits any more. */
  answer({ elicitationId, action, content = {} }: ElicitationAnswer): string | undefined {
    const pending = this.#pending.get(elicitationId);
    if (!pending) return undefined;
    this.#pending.delete(elicitationId);
    clearTimeout(pending.timer);
    if (action === "cancel") pending.reject(new ElicitationError("cancel", "MCP elicitation was cancelled"));
    else pending.resolve(action === "accept" ? { action, content } : { action: "decline" });
    return pending.executionId;
  }
}
