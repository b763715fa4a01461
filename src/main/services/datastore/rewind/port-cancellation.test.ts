import { MessageChannel } from "node:worker_threads";
import { expect, it, onTestFinished } from "vitest";
import { PortCancellation } from "./port-cancellation.ts";

it("tells work that never waits", () => {
  const { port1, port2 } = new MessageChannel();
  onTestFinished(() => port1.close());
  const cancellation = new PortCancellation(port2);
  cancellation.throwIfCancelled();
  port1.postMessage("cancel");
  expect(() => cancellation.throwIfCancelled()).toThrow("The rewind was cancelled");
});
