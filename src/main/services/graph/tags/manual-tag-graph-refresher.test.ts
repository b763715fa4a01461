import { beforeEach, expect, it, vi } from "vitest";
import { TagEventType } from "../../../../../shared/channels/tags.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { GraphProjectionKind } from "../projection/graph-projection-payload.ts";
import { graphVault } from "../testing/graph-vault.ts";
import { ManualTagGraphRefresher } from "./manual-tag-graph-refresher.ts";
import { subscribeTagGraphEvents } from "./subscribe-tag-graph-events.ts";

const vaultId = "vault-1a";

let graph: ReturnType<typeof graphVault>;
let refresher: ManualTagGraphRefresher;
let blocks: number[];
let tagId: number;
let now: number;

beforeEach(() => {
  graph = graphVault();
  now = 100;
  refresher = new ManualTagGraphRefresher({ getVaultDb: () => graph.vault, now: () => now });
  const contact = (phone: string) => ({
    entity: { type: "Contact", properties: { name: "Ann", phone, phones: [{ number: phone }] } },
  });
  // Both cards have the number of the same house.
  blocks = ["card-1", "card-2"].map((uid) => graph.addBlock(uid, contact("+4930123456")));
  blocks.push(graph.addBlock("text", {}));
  graph.project(GraphProjectionKind.ADDED, ["card-1", "card-2"]);
  tagId = addTag("A long name");
});

const addTag = (name: string, status = "active") => addRow(graph.vault, "tag", { name, status });
const addMember = (memberId: number, tag = tagId, timestamp = now) => {
  graph.vault.run(
    "INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at) VALUES (?, ?, 1)",
    tag,
    memberId,
  );
  return refresher.refreshMemberAdded({ vaultId, tagId: tag, memberType: "block", memberId, timestamp });
};
const tagged = () => graph.relations().filter((relation) => relation.includes("TAGGED"));
const listAssertions = () =>
  graph.vault.all<{ id: string; subject: string; first: number; last: number; status: string }>(
    `SELECT id, subject_entity_id AS subject, first_observed_at AS first, last_observed_at AS last, status
      FROM relation_assertion WHERE relation_kind = 'TAGGED' ORDER BY source_block_id`,
  );

it("relates the tag to whom the block is about, not to a namesake with the same number", async () => {
  for (const block of blocks.slice(0, 2)) await addMember(block);
  expect(tagged()).toEqual(["card-1", "card-2"].map((uid) => `Contact Ann TAGGED Tag A long name (${uid})`));
  const [one, other] = listAssertions();
  expect(one!.subject).not.toBe(other!.subject);
});

it("passes over what the graph doesn't know", async () => {
  expect(await addMember(blocks[2]!)).toEqual({ status: "skipped", reason: "missing-primary-entity" });
  expect(graph.vault.all("SELECT 1 FROM canonical_entity WHERE entity_kind = 'Tag'")).toEqual([]);
  expect(
    await refresher.refreshMemberAdded({
      vaultId,
      tagId,
      memberType: "datastore",
      memberId: 1,
      timestamp: 1,
    }),
  ).toEqual({ status: "ignored", reason: "datastore-membership" });
  expect(await refresher.refreshTagDeleted({ vaultId, tagId })).toMatchObject({
    reason: "missing-tag-entity",
  });
  expect(await addMember(blocks[0]!, addTag("old", "archived"))).toMatchObject({
    reason: "missing-active-tag",
  });
});

it("takes up the same relation when a tag comes back, under the name that it has by then", async () => {
  await addMember(blocks[0]!);
  const [before] = listAssertions();
  now = 200;
  const member = { vaultId, tagId, memberType: "block", memberId: blocks[0]! } as const;
  expect(await refresher.refreshMemberRemoved(member)).toEqual({ status: "retracted", assertionsTouched: 1 });
  expect(listAssertions()).toEqual([{ ...before, last: 200, status: "retracted" }]);
  graph.vault.run("UPDATE tag SET name = 'Short' WHERE _id = ?", tagId);
  expect(await refresher.refreshTagUnarchived({ vaultId, tagId, timestamp: 300 })).toMatchObject({
    status: "upserted",
    assertionsTouched: 1,
  });
  expect(listAssertions()).toEqual([{ ...before, last: 300 }]);
  expect(tagged()).toEqual(["Contact Ann TAGGED Tag Short (card-1)"]);
});

it("moves all that a tag is on to the tag that it becomes part of", async () => {
  for (const block of blocks.slice(0, 2)) await addMember(block);
  const target = addTag("Family");
  const merge = (targetTagId: number, sourceTagId: number) =>
    refresher.refreshTagMerged({ vaultId, sourceTagId, targetTagId });
  expect(await merge(target, tagId)).toEqual({ status: "transferred", assertionsTouched: 2 });
  expect(tagged()).toEqual(["card-1", "card-2"].map((uid) => `Contact Ann TAGGED Tag Family (${uid})`));
  expect(await merge(addTag("old", "archived"), target)).toEqual({
    status: "retracted",
    reason: "missing-target-tag",
    assertionsTouched: 2,
  });
  expect(tagged()).toEqual([]);
});

it("follows the events of tags, one after the other, until it is told to stop", async () => {
  const eventBus = new CentralEventBus();
  const logger = { warn: vi.fn(), error: vi.fn() };
  const unsubscribe = subscribeTagGraphEvents({ eventBus, refresh: refresher, logger });
  const publish = (type: string, data: object) =>
    eventBus.publish(
      createBusEvent({ type, category: "SYSTEM", severity: "info", data: { vaultId, ...data } }),
    );
  const member = { tagId, memberType: "block", memberId: blocks[0], timestamp: 1 };
  publish(TagEventType.MEMBER_ADDED, member);
  publish(TagEventType.TAG_ARCHIVED, { tag: { _id: tagId } });
  publish(TagEventType.TAG_UNARCHIVED, { tagId, timestamp: 2 });
  publish(TagEventType.MEMBER_ADDED, { ...member, memberId: "all" });
  await expect.poll(listAssertions).toMatchObject([{ first: 1, status: "retracted" }]);
  expect(logger.warn).toHaveBeenCalledWith(
    "Invalid tag member-added payload for graph refresh",
    expect.anything(),
  );
  unsubscribe();
});
