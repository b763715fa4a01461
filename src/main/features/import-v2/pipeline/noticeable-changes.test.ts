/*
 * Takes a small mailbox through imports, a reparse and a rewind, and compares what each event
 * noted about its entries with what a reader would say had happened. The counts are read from the
 * event tables first, then from the metadata file of each numbered event, and both must agree.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readEntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import { BlockHistory } from "../packages/history/testing/block-history.ts";

/**
 * Sorted by `event_id`, since the expected counts are listed in the order of the calls.
 */
const SELECT_METADATA = `
  SELECT event_id, event_sequence AS sequence, metadata FROM event_import
  UNION SELECT event_id, event_sequence, metadata FROM event_update
  UNION SELECT event_id, event_sequence, metadata FROM event_reparse
  UNION SELECT event_id, event_sequence, metadata FROM event_rewind ORDER BY event_id`;

/** A mailbox with mails that have several texts each. */
function mailbox(mails: Readonly<Record<string, readonly string[]>>, name = "Inbox"): PluginBlockOutput[] {
  // Only mails are entries. Their texts lie in a body block that isn't one, so a changed text has
  // to be traced up two levels to its mail.
  const block = (source_uid: string, content: string, container: string | null, is_entry = false) => ({
    source_uid,
    content,
    container,
    is_entry,
    is_boundary: is_entry || container === null,
    sequence: 0,
    structure_type: "sequence" as const,
    ctime: new Date(0),
    mtime: new Date(0),
    metadata: {},
  });
  return [
    block("inbox", name, null),
    ...Object.entries(mails).flatMap(([mail, texts]) => [
      block(mail, `About ${mail}`, "inbox", true),
      block(`${mail}-body`, "", mail),
      ...texts.map((text, place) => block(`${mail}-${place}`, text, `${mail}-body`)),
    ]),
  ];
}

it("counts what happened to entries, however many of their texts came, changed or went", async () => {
  const history = await BlockHistory.create();
  await history.import(mailbox({ ann: ["Hello", "Bye"], bob: ["One", "Two", "Three"], cat: ["Miau"] }));
  // Ann's two new texts make one changed entry, and so do the two that Bob loses. Dan is added
  // once despite two texts, and Cat is removed: 1, 2 and 1.
  await history.import(mailbox({ ann: ["Hallo", "Tschüss"], bob: ["One"], dan: ["New", "Mail"] }));
  await history.import(
    mailbox({ ann: ["Hallo", "Tschüss"], bob: ["One"], dan: ["New", "Mail"] }, "Old mail"),
  );
  await history.import(
    mailbox({ ann: ["Hallo", "Tschüss"], bob: ["One"], dan: ["New", "Mail"] }, "Old mail"),
  );
  await history.reparse();
  // Back at the first state, Cat returns, Dan goes, and Ann and Bob change again.
  await history.rewind(1);

  const events = history.vault.client.db.all<{ sequence: number | null; metadata: string }>(SELECT_METADATA);
  const noted = events.map(({ metadata }) => readEntryChanges(metadata));
  const nothing = { added: 0, changed: 0, removed: 0 };
  expect(noted).toEqual([
    { added: 3, changed: 0, removed: 0 },
    { added: 1, changed: 2, removed: 1 },
    { ...nothing, isAround: true },
    nothing,
    nothing,
    { added: 1, changed: 2, removed: 1 },
  ]);
  for (const [index, { sequence }] of events.entries()) {
    // An event without a number has no folder to look in. `index` still counts it, which keeps
    // `noted` in step.
    if (sequence === null) continue;
    const path = join(history.datastoreDir, "events", String(sequence), "metadata.json");
    expect(JSON.parse(readFileSync(path, "utf8")).statistics.entries).toEqual(noted[index]);
  }
});
