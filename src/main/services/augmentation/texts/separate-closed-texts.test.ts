/*
 * Tests that derived texts follow the rights of their source: hidden from AI while the source's
 * datastore is denied, and back once it is allowed. The first test spoils the links between texts
 * and sources, lets the start-up work sort the texts, and then changes the rights step by step
 * with separateClosedTexts after each change. The second checks that a collection still finds a
 * text after the move.
 */
import { expect, it, vi } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { placeItems } from "../../collections/records/collection-items.ts";
import { readItems } from "../../collections/resolution/read-items.ts";
import { READS_EVERYTHING } from "../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";
import { NotesRunner } from "../testing/notes-operation.ts";
import { openVaults } from "../testing/open-vaults.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { separateClosedTexts } from "./separate-closed-texts.ts";
import {
  CLOSED_TEXTS,
  ensureAugmentationDatastore,
  writeAugmentationBlocks,
} from "./write-augmentation-blocks.ts";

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
      augmentationMetadata: { source_block_id: id, source_uid: source.sourceUid },
    };
    return writeAugmentationBlocks(db, [record])[0]!.augmentationBlockId;
  };
  const write = (guid: string) => {
    const datastore = addDatastore(guid);
    return addRow(db, "block", { datastore, source_uid: `entry of ${guid}`, id_path: "[]" });
  };
  const [letter, entry, lostEntry, renumberedEntry] = [
    "letters",
    "diary",
    "diary of old",
    "diary at sea",
  ].map(write);
  const ofLetter = sumUp(letter!);
  const ofEntry = sumUp(entry!);
  // A text made from a text: closing the diary has to reach it as well, two steps away from the
  // entry.
  const ofSum = sumUp(ofEntry);
  const ofOthers = [sumUp(lostEntry!), sumUp(renumberedEntry!)];
  const ofDiaries = [ofEntry, ofSum, ...ofOthers];
  // As updates do, and "Go back".
  db.run("DELETE FROM block WHERE _id = ?", lostEntry);
  // The texts of both entries now carry a source_block_id that no longer leads to their source,
  // and still have to be hidden with the diaries.
  db.run("UPDATE block SET _id = 1000 WHERE _id = ?", renumberedEntry);
  // The names are a LIKE pattern, so "diary%" changes several datastores in one go and "letters"
  // just one.
  const setAccess = (names: string, access: string) =>
    db.run("UPDATE datastore SET ai_access = ? WHERE name LIKE ?", access, names);
  const expectHidden = (...hidden: number[]) =>
    expect([...findHiddenBlocks(db.raw, { isForAi: true }, [ofLetter, ...ofDiaries])]).toEqual(hidden);

  // Earlier versions did no more, and their texts don't name their source.
  setAccess("diary%", "denied");
  db.run("UPDATE block SET metadata = json_remove(metadata, '$.augmentation.source_datastore_guid')");
  // Whatever lies among them: none of it holds up the others.
  const { datastoreId } = ensureAugmentationDatastore(db);
  for (const metadata of [null, "{}"]) addRow(db, "block", { datastore: datastoreId, metadata });
  await start();
  // The texts may be moved after start has returned, so the check is repeated for up to ten
  // seconds.
  await vi.waitFor(() => expectHidden(...ofDiaries), 10_000);

  // Opening the store of closed texts doesn't open the texts. Their sources are still denied, so
  // they count as misplaced in an open store, and moving them sets that store to denied again.
  setAccess(CLOSED_TEXTS.name, "allowed");
  separateClosedTexts(db);
  expectHidden(...ofDiaries);

  setAccess("diary%", "allowed");
  setAccess("letters", "denied");
  // One call moves texts both ways: those of the diaries out and that of the letter in.
  separateClosedTexts(db);
  expectHidden(ofLetter);
  setAccess("letters", "allowed");
  separateClosedTexts(db);
  expectHidden();
  // The last text has left, so the store for closed texts goes too.
  expect(db.get("SELECT 1 FROM datastore WHERE name = ?", CLOSED_TEXTS.name)).toBeUndefined();
});

it("leaves texts in their collections when their source is closed", async () => {
  const { addDatastore, vault } = await openVaults(new NotesRunner());
  const db = vault();
  const datastore = addDatastore("letters");
  const id = addRow(db, "block", { datastore, source_uid: "letter", id_path: "[]" });
  const source = loadBlocksForHydration(db, [id]).get(id)!;
  const augmentationMetadata = { source_block_id: id, source_uid: source.sourceUid };
  const record = { ...PROVENANCE, source, content: "In short", augmentationMetadata };
  const blockId = writeAugmentationBlocks(db, [record])[0]!.augmentationBlockId;
  const text = db.get<{ source_uid: string; datastore: number }>(
    "SELECT * FROM block WHERE _id = ?",
    blockId,
  )!;
  const collectionId = addRow(db, "vault_collection", {});
  // The item is placed with the text's present datastore, which is no longer right once the text
  // moves.
  const blocks = [{ blockSourceUid: text.source_uid, datastoreId: text.datastore }];
  placeItems(db, { collectionId, blocks, actorId: "ada" });

  db.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", datastore);
  separateClosedTexts(db);
  // This reader sees closed texts too, so an empty list would mean that the item lost its block,
  // not that access was denied.
  expect(readItems(db, { collectionId, reader: READS_EVERYTHING })).toMatchObject([{ blockId }]);
});
