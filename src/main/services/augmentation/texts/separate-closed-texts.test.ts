import { expect, it, vi } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";
import { NotesRunner } from "../testing/notes-operation.ts";
import { openVaults } from "../testing/open-vaults.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { separateClosedTexts } from "./separate-closed-texts.ts";
import { CLOSED_TEXTS, writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

const PROVENANCE = { entitySubtype: "summary", entityVariant: "small", entityProperties: {} };

it("keeps from the AI what was derived from a source for as long as the source is closed to it", async () => {
  const { start, addDatastore, vault } = await openVaults(new NotesRunner());
  const db = vault();
  const sumUp = (id: number) => {
    const source = loadBlocksForHydration(db, [id]).get(id)!;
    const record = {
      ...PROVENANCE,
      source,
      content: `Sum of ${id}`,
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
  const expectHidden = (...hidden: number[]) =>
    expect([...findHiddenBlocks(db.raw, { isForAi: true }, all)]).toEqual(hidden);

  // Earlier versions did no more.
  setAccess("diary%", "denied");
  await start();
  await vi.waitFor(() => expectHidden(ofEntry, ofSum, ofLostEntry), 10_000);

  setAccess(CLOSED_TEXTS.name, "allowed");
  separateClosedTexts(db);
  expectHidden(ofEntry, ofSum, ofLostEntry);

  db.run("DELETE FROM block WHERE _id = ?", lostEntry);
  setAccess("diary%", "allowed");
  separateClosedTexts(db);
  expectHidden(ofLostEntry);
  db.run("DELETE FROM block WHERE _id = ?", ofLostEntry);
  setAccess("letters", "denied");
  separateClosedTexts(db);
  expectHidden(ofLetter);
  setAccess("letters", "allowed");
  separateClosedTexts(db);
  expectHidden();
  expect(db.get("SELECT 1 FROM datastore WHERE name = ?", CLOSED_TEXTS.name)).toBeUndefined();
});
