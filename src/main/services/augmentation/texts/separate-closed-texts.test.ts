import { expect, it, vi } from "vitest";
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { findHiddenBlocks } from "../../vault-query/visible-blocks.ts";
import { NotesRunner } from "../testing/notes-operation.ts";
import { openVaults, VAULT } from "../testing/open-vaults.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { CLOSED_TEXTS, writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

const PROVENANCE = { entitySubtype: "summary", entityVariant: "small", entityProperties: {} };

it("keeps from the AI what was derived from a source for as long as the source is closed to it", async () => {
  const { start, addDatastore, vault, eventBus } = await openVaults(new NotesRunner());
  const db = vault();
  const sumUp = (id: number) => {
    const source = loadBlocksForHydration(db, [id]).get(id)!;
    const record = {
      ...{ ...PROVENANCE, source, content: `Sum of ${id}` },
      augmentationMetadata: { source_block_id: id },
    };
    return writeAugmentationBlocks(db, [record])[0]!.augmentationBlockId;
  };
  const [letter, entry, lostEntry] = ["letters", "diary", "diary of old"].map((guid) =>
    addRow(db, "block", { datastore: addDatastore(guid), source_uid: guid, id_path: "[]" }),
  );
  const ofLetter = sumUp(letter!);
  const ofEntry = sumUp(entry!);
  const ofSum = sumUp(ofEntry);
  const ofLostEntry = sumUp(lostEntry!);
  const all = [ofLetter, ofEntry, ofSum, ofLostEntry];
  const setAccess = (names: string, access: string) =>
    db.run("UPDATE datastore SET ai_access = ? WHERE name LIKE ?", access, names);
  const announce = () => {
    const type = DatastoreEventType.AI_ACCESS_UPDATED;
    eventBus.publish(
      createBusEvent({ type, category: "SYSTEM", severity: "info", data: { vaultId: VAULT } }),
    );
  };
  const expectHidden = (...hidden: number[]) =>
    vi.waitFor(() => expect([...findHiddenBlocks(db.raw, { isForAi: true }, all)]).toEqual(hidden), 10_000);

  // An earlier process has not come to it.
  setAccess("diary%", "denied");
  await start();
  await expectHidden(ofEntry, ofSum, ofLostEntry);

  setAccess(CLOSED_TEXTS.name, "allowed");
  announce();
  await expectHidden(ofEntry, ofSum, ofLostEntry);

  db.run("DELETE FROM block WHERE _id = ?", lostEntry);
  setAccess("diary%", "allowed");
  announce();
  await expectHidden(ofLostEntry);
  db.run("DELETE FROM block WHERE _id = ?", ofLostEntry);
  setAccess("letters", "denied");
  announce();
  await expectHidden(ofLetter);
  setAccess("letters", "allowed");
  announce();
  await expectHidden();
  expect(db.get("SELECT 1 FROM datastore WHERE name = ?", CLOSED_TEXTS.name)).toBeUndefined();
});
