/*
 * Blocks an import at the point where it wants to write into the vault, until the other end of a
 * port agrees. Agreement resolves the wait; refusal, a broken or closed port, silence and prior
 * cancellation all end in the same error class, told apart by their message.
 */
import type { MessagePort } from "node:worker_threads";
import { messageOf } from "../../../libs/message-of.ts";
import type { CancellationToken } from "../framework/cancellation-token.ts";
import { isCommitGateAbort, isCommitGateProceed } from "./import-progress-messages.ts";

/**
 * Two minutes, in milliseconds.
 */
export const COMMIT_GATE_TIMEOUT_MS = 120_000;

/** The main part did not let an import write into its vault. */
export class CommitGateAbortedError extends Error {
  override readonly name = "CommitGateAbortedError";
}

/** Waits until the main part lets the import write into its vault. */
export async function waitForCommitGateResponse(
  port: MessagePort,
  cancellationToken: CancellationToken,
  timeoutMs = COMMIT_GATE_TIMEOUT_MS,
): Promise<void> {
  // The token is looked at only here; once the wait has begun, a refusal has to come through the
  // port.
  if (cancellationToken.cancelled) throw new CommitGateAbortedError("cancelled before gate handshake");
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const refuse = (reason: string) => reject(new CommitGateAbortedError(reason));
  // Messages of other kinds share the port and are passed over without ending the wait.
  const onMessage = (message: unknown) => {
    if (isCommitGateProceed(message)) resolve();
    else if (isCommitGateAbort(message)) refuse(message.reason);
  };
  const onMessageError = (error: unknown) => refuse(`progress port messageerror: ${messageOf(error)}`);
  const onClose = () => refuse("progress port closed before commit-gate response");
  const timer = setTimeout(() => refuse(`commit-gate response timed out after ${timeoutMs}ms`), timeoutMs);
  port.on("message", onMessage);
  port.on("messageerror", onMessageError);
  port.on("close", onClose);
  try {
    await promise;
  } finally {
    // Needed on both outcomes: the timer would keep the thread alive, and the port is used
    // further.
    clearTimeout(timer);
    port.off("message", onMessage);
    port.off("messageerror", onMessageError);
    port.off("close", onClose);
  }
}
