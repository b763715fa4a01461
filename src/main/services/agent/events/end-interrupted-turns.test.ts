/*
 * Checks which turns endInterruptedTurns ends, by the status in a test event store and by the
 * failures on its bus. Three turns are begun, one of them is completed, and the function runs
 * twice with the same limit.
 */
import { expect, it } from "vitest";
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { openTestStore } from "../../event-store/testing/open-test-store.ts";
import { endInterruptedTurns } from "./end-interrupted-turns.ts";

const { TURN_STARTED, TURN_COMPLETED, TURN_FAILED } = ExternalAgentEventType;

it("ends the turns of programs outside that were cut off, and no others", async () => {
  const { bus, connection, publish } = await openTestStore([TURN_STARTED, TURN_COMPLETED, TURN_FAILED]);
  const failures: unknown[] = [];
  bus.subscribe(TURN_FAILED, ({ data }) => failures.push(data));
  const begin = (executionId: string, timestamp: number) =>
    publish(TURN_STARTED, { executionId, threadId: "thread-1", vaultId: "vault-1" }, { timestamp });
  begin("cut-off", 1);
  begin("ended", 1);
  publish(TURN_COMPLETED, { executionId: "ended" });
  // Starts exactly at the limit of 10 and so not before it, which is why it still counts as
  // running.
  begin("running", 10);

  const records = { connect: () => connection.raw, eventBus: bus };
  endInterruptedTurns(records, 10);
  // The first pass has ended "cut-off", so this one must publish no second failure.
  endInterruptedTurns(records, 10);
  const statuses = ["cut-off", "ended", "running"].map(
    (id) => new EventStoreReader(connection.raw).getOperation(id)?.status,
  );
  expect(statuses).toEqual(["failed", "completed", "running"]);
  expect(failures).toMatchObject([{ executionId: "cut-off", threadId: "thread-1", vaultId: "vault-1" }]);
});
