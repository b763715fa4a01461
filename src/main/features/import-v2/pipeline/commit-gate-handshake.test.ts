/*
 * Runs the handshake over a real message channel: the test plays the main part at one end, and the
 * awaited function listens at the other.
 */
import { MessageChannel, type MessagePort } from "node:worker_threads";
import { expect, it, onTestFinished } from "vitest";
import { CancellationToken } from "../framework/cancellation-token.ts";
import { waitForCommitGateResponse } from "./commit-gate-handshake.ts";

function openChannel(): { readonly mainEnd: MessagePort; readonly workerEnd: MessagePort } {
  const { port1, port2 } = new MessageChannel();
  // Closing one port closes its partner too, so no open channel outlives the test.
  onTestFinished(() => port1.close());
  return { mainEnd: port1, workerEnd: port2 };
}

it("waits for the answer and passes over everything else", async () => {
  const { mainEnd, workerEnd } = openChannel();
  // Both messages are sent before anyone listens; the port queues them until a listener is
  // attached.
  mainEnd.postMessage({ type: "progress" });
  mainEnd.postMessage({ type: "commit-gate-proceed" });
  await expect(waitForCommitGateResponse(workerEnd, new CancellationToken())).resolves.toBeUndefined();
  // A listener left behind would also get the messages meant for later steps.
  expect(workerEnd.listenerCount("message")).toBe(0);
});

// Only the third case sets a timeout, since it alone has to run into it.
it.each<[string, (mainEnd: MessagePort, token: CancellationToken) => void, timeoutMs?: number]>([
  [
    "The vault is closing",
    (port) => port.postMessage({ type: "commit-gate-abort", reason: "The vault is closing" }),
  ],
  ["progress port closed before commit-gate response", (port) => port.close()],
  ["commit-gate response timed out after 50ms", () => {}, 50],
  ["cancelled before gate handshake", (_, token) => token.cancel()],
])("fails with: %s", async (message, act, timeoutMs) => {
  const { mainEnd, workerEnd } = openChannel();
  const token = new CancellationToken();
  act(mainEnd, token);
  await expect(waitForCommitGateResponse(workerEnd, token, timeoutMs)).rejects.toMatchObject({
    name: "CommitGateAbortedError",
    message,
  });
});
