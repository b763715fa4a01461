/*
 * Checks the checkpoint store against a conversation of 60 messages: that a stretch keeps its one
 * checkpoint, that a wider summary retires those within it, and that failing and finishing leave
 * the right reason and metadata behind.
 */
import { expect, it } from "vitest";
import { openConversation } from "../testing/open-conversation.ts";

async function openCheckpoints() {
  const conversation = await openConversation();
  const { checkpoints, threadId, say } = conversation;
  const said = await say(...Array(60).fill(1));
  // Counts from 1 and includes both ends: create(1, 20) covers the first 20 messages, and
  // create(5, 4) none.
  const create = (start: number, end: number) =>
    checkpoints.createPending({ threadId, coveredMessages: said.slice(start - 1, end), generator: "test" });
  return { ...conversation, said, create };
}

it("keeps one summary for each stretch, also when it goes on from an earlier one", async () => {
  const { checkpoints, threadId, said, create } = await openCheckpoints();
  const first = await create(1, 20);
  expect(first).toMatchObject({
    status: "pending",
    summary: null,
    coveredMessageCount: 20,
    completedAt: null,
  });
  await checkpoints.markReady(first.id, { summary: "They met." });
  const again = await create(1, 20);
  expect(again).toMatchObject({ id: first.id, status: "ready", summary: "They met." });

  const whole = await create(1, 30);
  const coveredMessages = said.slice(20, 30);
  // 20 messages from the earlier summary and 10 more give the same start, end and count as
  // messages 1 to 30, hence the same hash and the same row.
  expect(
    await checkpoints.createPending({ threadId, coveredMessages, continues: again, generator: "test" }),
  ).toEqual(whole);
  await expect(create(5, 4)).rejects.toThrow("Cannot create a summary checkpoint for an empty range");
});

it("retires summaries whose stretches are part of a new one", async () => {
  const { checkpoints, threadId, create } = await openCheckpoints();
  const ranges = [
    [1, 20],
    [21, 40],
    [30, 50],
    [1, 40],
  ] as const;
  const ids: string[] = [];
  for (const [start, end] of ranges) {
    const { id } = await create(start, end);
    await checkpoints.markReady(id, { summary: `${start} to ${end}` });
    ids.push(id);
  }
  const ready = await checkpoints.listReadyForHydration({ threadId });
  // The last range takes in the first two but ends before message 50, so the third stays ready.
  // The order goes by the end of each stretch, not by when it was written.
  expect(ready.map(({ summary }) => summary)).toEqual(["1 to 40", "30 to 50"]);
  expect(checkpoints.getById(ids[0]!)).toMatchObject({ status: "superseded", supersededBy: ids[3] });
  // The bound itself is excluded, which leaves only the stretch that ends at message 40.
  const before = ready[1]!.coveredEndCreatedAt;
  expect(await checkpoints.listReadyForHydration({ threadId, before, limit: 1 })).toEqual([ready[0]]);
});

it("keeps why a summary failed until it is written", async () => {
  const { checkpoints, create } = await openCheckpoints();
  const { id } = await create(1, 2);
  await checkpoints.markFailed(id, { reason: "Too slow", generatorMetadata: { modelId: "gpt-5.5" } });
  expect(checkpoints.getById(id)).toMatchObject({ status: "failed", failureReason: "Too slow" });
  const ready = await checkpoints.markReady(id, { summary: "Hello", generatorMetadata: { attempt: 2 } });
  // New metadata is laid over the old, and without a given count the store estimates the tokens.
  expect(ready).toMatchObject({ failureReason: null, generatorMetadata: { modelId: "gpt-5.5", attempt: 2 } });
  expect(ready.tokenCount).toBeGreaterThan(0);
  await expect(checkpoints.markFailed("gone", { reason: "" })).rejects.toThrow(
    "Summary checkpoint gone not found",
  );
});
