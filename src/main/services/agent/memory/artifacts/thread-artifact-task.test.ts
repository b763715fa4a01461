/*
 * Publishes one long context record to a real event store and lists the artifacts by database
 * path, as a worker would. The denial must come through as a notice.
 */
import { expect, it } from "vitest";
import { openTestStore } from "../../../event-store/testing/open-test-store.ts";
import { listThreadArtifacts } from "./thread-artifact-task.ts";

it("tells of a context that was partly denied, however long its record", async () => {
  const type = "agent.context.assembly";
  const { connection, publish, router } = await openTestStore([type]);
  // They make the record long, and the decision that counts stands behind all 500.
  const sources = Array.from({ length: 500 }, (_, index) => ({ type: "retrieval", index, status: "denied" }));
  const receipt = { threadId: "thread-1", sources, scope: { decision: { status: "denied" } } };
  publish(type, receipt, { metadata: { source: "agent" } });
  router.dispose();
  // Two paths lead nowhere, so those stores are left out and the notice can only come from the
  // events.
  const paths = { memoryPath: "missing", jobsPath: "missing", eventStorePath: connection.raw.name };
  expect(await listThreadArtifacts({ threadId: "thread-1", ...paths })).toMatchObject([
    { title: "Context degraded", details: { eventType: type } },
  ]);
});
