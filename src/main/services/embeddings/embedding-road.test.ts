/*
 * Follows texts on their whole way, from an import through the jobs of a vault to the stored
 * vectors, against embedding services that run in the test and record what they are sent. The
 * tests share a pattern: open a vault, choose a service, start the application, import notes, wait
 * for the jobs, then compare the vectors with the vault's blocks. What was sent matters as much as
 * what was stored, so many tests count the requests. Choices, keys and imports come in a
 * deliberate order, since each can start, pause or end a job.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { writeEmbeddingModel } from "../../../../tests/support/tiny-models/write-embedding-model.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { storeTextsAsBefore } from "../vectors/lancedb/testing/store-texts-as-before.ts";
import { resolveLanceDbRootPath } from "../vectors/resolve-lance-db-root-path.ts";
import { lanceUpsertRecords } from "../vectors/workers/lance-operations.ts";
import { WorkerSemanticDbClient } from "../vectors/workers/worker-semantic-db-client.ts";
import { forgetStoredTexts } from "./operation/forget-stored-texts.ts";
import { itemGuidOf } from "./runner/fill-embedding-queue.ts";
import { sentTexts, startEmbeddingServices } from "./testing/embedding-services.ts";
import { OPENAI_MODEL, openEmbeddedVault } from "./testing/open-embedded-vault.ts";
import { textRecord } from "./testing/text-record.ts";

/**
 * Flags are the first argument of `choose` and settings the second. `ON` by itself switches
 * embedding on without naming a service.
 */
const ON = { "embedding-enabled": true };
const OPENAI = { "embedding-service": "openai" };
const GEMINI = { "embedding-service": "gemini" };
/**
 * For states that can't be told from the list of jobs alone. It tries again every 100 ms and gives
 * up after 25 seconds.
 */
const eventually = (check: () => Promise<void>) => vi.waitFor(check, { timeout: 25_000, interval: 100 });
/**
 * Words such as "kitchen" and "noon" occur in one note only, so finding them in the stored text
 * shows whose vectors are there.
 */
const NOTES = { bread: "# Bread\n\nIt rises in a warm kitchen.", train: "It leaves at noon." };

it("embeds what an import brings, follows its updates, and forgets what is gone", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  // `waitForJobs` is given the expected status of each job, so its list grows as a test goes on.
  const first = await vault.readVectors();
  expect(first).toMatchObject({ blocks: vault.blocks(), model: "openai:text-embedding-3-small" });
  expect(first.text).toContain("warm kitchen");

  // Without a key nothing new is embedded, but what was deleted goes at once.
  vault.application.key = null;
  // A null takes a note out. This import therefore changes one note and removes the other.
  await vault.importNotes({ bread: "# Bread\n\nIt rises in a cold kitchen.", train: null });
  await vault.waitForJobs("completed", "paused");
  // The job is still paused here, so the removal can't have waited for the embedding.
  expect((await vault.readVectors()).text).not.toContain("noon");
  vault.enterKey("another");
  // The paused job itself goes on with the new key; there is no third one.
  await vault.waitForJobs("completed", "completed");
  const second = await vault.readVectors();
  expect(second.blocks).toEqual(vault.blocks());
  expect(second.text).toContain("cold kitchen");
  // The changed paragraph has replaced its former vector instead of standing beside it.
  expect(second.text).not.toContain("warm");
});

it("sends nothing to anyone before the user has chosen, then embeds all, and again with the next choice", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.choose(ON);
  await vault.importNotes({ more: "A third note." });
  // That nothing is sent can't be waited for, so the test gives a request half a second to turn
  // up.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(services.requests).toEqual([]);

  await vault.choose(ON, OPENAI);
  // One job covers both imports, as those before the choice left none.
  await vault.waitForJobs("completed");
  expect(await vault.readVectors()).toMatchObject({
    blocks: vault.blocks(),
    model: expect.stringMatching(/^openai:/),
  });

  await vault.choose(ON, GEMINI);
  // Vectors of different models can't be compared with each other, so another service means
  // embedding the whole vault again.
  await vault.waitForJobs("completed", "completed");
  expect(await vault.readVectors()).toMatchObject({
    blocks: vault.blocks(),
    model: expect.stringMatching(/^gemini:/),
  });

  await vault.choose(ON, OPENAI);
  // Going back to the first service takes a third job, because the second switch has replaced its
  // vectors.
  await vault.waitForJobs("completed", "completed", "completed");
  expect(await vault.readVectors()).toMatchObject({
    blocks: vault.blocks(),
    model: expect.stringMatching(/^openai:/),
  });
});

it("forgets deleted texts while embedding is switched off, and catches up afterwards", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  // Remembered to show below that neither the removal nor the new note leads to a request.
  const asked = services.requests.length;
  await vault.choose({ "embedding-enabled": false });
  vault.application.key = null;
  await vault.importNotes({ bread: null, plane: "It lands at midnight." });
  // Taking vectors out needs no service, so it happens without a key and with embedding switched
  // off.
  await eventually(async () => expect((await vault.readVectors()).text).not.toContain("kitchen"));
  expect(services.requests).toHaveLength(asked);

  vault.application.key = "secret";
  await vault.choose(ON);
  // The note that came in while embedding was off is caught up with, although no further import
  // follows.
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual(vault.blocks()));
  expect((await vault.readVectors()).text).toContain("midnight");
});

it.each([
  ["while embedding is switched off", "completed"],
  ["by an update whose job is given up", "cancelled"],
])("embeds anew what was only moved %s", async (_, end) => {
  await using _services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  const switchOff = () => vault.choose({ "embedding-enabled": false });
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  const bread = "It rises in a warm kitchen. ".repeat(9);
  const train = "It leaves at noon. ".repeat(12);
  await vault.importNotes({ "old/bread": bread, "old/train": train });
  await vault.waitForJobs("completed");
  // The two cases differ in what meets the move: a job that pauses for want of a key, or embedding
  // that is already off.
  if (end === "cancelled") vault.application.key = null;
  else await switchOff();
  // The same two texts under other paths: to the vault, the old notes go and new ones come.
  await vault.importNotes({ "old/bread": null, "old/train": null, "new/bread": bread, "new/train": train });
  if (end === "cancelled") {
    await vault.waitForJobs("completed", "paused");
    // Switching off while the job is paused ends it as cancelled, before it has dealt with the
    // moved notes.
    await switchOff();
  }
  await vault.waitForJobs("completed", end);

  vault.application.key = "secret";
  await vault.choose(ON);
  // Comparing the blocks catches notes that were taken for embedded because their text was known,
  // but whose vectors went with the old path.
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual(vault.blocks()));
});

it("forgets deleted texts at once while earlier imports wait for a key", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  vault.application.key = null;
  await vault.importNotes({ plane: "It lands at midnight." });
  await vault.waitForJobs("completed", "paused");
  await vault.importNotes({ ship: "It sails at dawn." });
  // The fourth import, behind two that can't go on without a key. Its removal has to get past
  // them.
  await vault.importNotes({ train: null });
  await vi.waitFor(async () => expect((await vault.readVectors()).text).not.toContain("noon"), 10_000);
  // The note that wasn't deleted keeps its vectors in the meantime.
  expect((await vault.readVectors()).text).toContain("kitchen");
  vault.enterKey("another");
  // One job for each of the four imports, all of which go on once there is a key.
  await vault.waitForJobs(...Array(4).fill("completed"));
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("embeds a vault that was built anew, which has lost its vectors, from the same texts", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  // A nested list, emphasis and a table are added because their text has to be derived from the
  // markup, and it must come out the same after the rebuild.
  await vault.importNotes({ ...NOTES, list: "- one\n  - *two*\n\n| a | b |\n|---|---|\n| 1 | 2 |" });
  await vault.waitForJobs("completed");
  // `splice(0)` also empties the record, so what is found there later was sent after the rebuild.
  const texts = services.requests.splice(0).flatMap((request) => request.texts);
  await vault.rebuild();
  await vault.waitForJobs("completed");
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual(vault.blocks()));
  const textsAgain = services.requests.flatMap((request) => request.texts);
  // A text that differs in a single character from the first time would fail here. Sending fewer
  // texts than before is allowed.
  expect(texts.sort()).toEqual(expect.arrayContaining(textsAgain));
});

it("embeds all sources again when the vectors are lost", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  // These sources count as embedded although no vectors are stored for them, which is how a vault
  // looks after a loss.
  vault.addEmbeddedSources("mail", "notes");
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual(["mail", "notes"]));
});

it("embeds what once shared its vector with another source, also if that is gone, and nothing else", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  vault.addEmbeddedSources("first", "second", "third");
  const { connectionManager } = vault.application.database;
  const database = connectionManager.getConnection(vaultDatabaseNames(vault.vaultId).blocks);
  // Two sources have a block named "Weekly.txt" with different contents. The keys are the
  // contents, as these are unique.
  const texts = {
    "We sell the boat": "Weekly.txt",
    "Taxes are due": "Weekly.txt",
    "Dear Ann": "Letter.docx",
  };
  // The position gives the row of the source: index 0 becomes block 10 of datastore 1, index 2
  // becomes block 12 of datastore 3.
  for (const [index, [content, source_uid]] of Object.entries(texts).entries()) {
    const block = { source_uid, content, annotations_text: "", datastore: index + 1, id_path: "[]" };
    addRow(database, "block", { _id: index + 10, ...block });
  }
  const store = async (datastoreId: string, uid: string, contentText: string) => {
    // Made from the block's name without its datastore, so both blocks called "Weekly.txt" get the
    // same item guid.
    const itemGuid = itemGuidOf(uid, "blocks.text.768");
    const names = { itemGuid, canonicalGuid: uid, contentText };
    await lanceUpsertRecords({
      rootPath: resolveLanceDbRootPath(connectionManager, vault.vaultId),
      collectionName: vault.application.vectorInfra.collectionManager.resolve(vault.vaultId, "blocks"),
      vaultId: vault.vaultId.replace("vault-", ""),
      datastoreId,
      modelKey: OPENAI_MODEL,
      records: [{ ...textRecord(uid), ...names, embedding: Array(768).fill(1) }],
    });
  };
  for (const guid of ["first", "second", "third"]) await store(guid, guid, "{}");
  // The one vector for that name belongs to the second source. The first source's "Weekly.txt" and
  // the third's "Letter.docx" have none.
  await store("second", "Weekly.txt", "Taxes are due");
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  // "Weekly.txt" is there twice, once for each source that has such a block.
  const all = ["Letter.docx", "Weekly.txt", "Weekly.txt", "first", "second", "third"];
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual(all));
  await vault.waitForJobs(...Array(5).fill("completed"));
  const sent = services.requests.flatMap(({ texts }) => texts).filter((text) => text !== "test");
  // "Taxes are due" isn't sent, because its vector is already right. The word "test" is filtered
  // out above, as it is no text of the vault.
  expect(sent).toEqual(["We sell the boat", "Dear Ann"]);
});

it("keeps the vectors that a vault has in its semantic database when it gets others", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  vault.addEmbeddedSources("mail");
  const { connectionManager } = vault.application.database;
  const { semantic } = vaultDatabaseNames(vault.vaultId);
  const semanticDb = new WorkerSemanticDbClient(connectionManager.getDatabasePath(semantic));
  semanticDb.connect();
  // Puts a vector into the SQLite database directly, before the application starts and fills a
  // LanceDB collection for the same vault.
  semanticDb.batchUpsert([{ ...textRecord("mail"), embedding: Array(768).fill(1) }], OPENAI_MODEL);
  semanticDb.close();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed", "completed");
  // `blocks()` includes "mail", so its vector must have survived the arrival of the notes.
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("takes out the texts that earlier versions left beside the vectors, and sends none of them again", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  const before = await vault.readVectors();
  const { connectionManager } = vault.application.database;
  const folder = resolveLanceDbRootPath(connectionManager, vault.vaultId);
  const collection = vault.application.vectorInfra.collectionManager.resolve(vault.vaultId, "blocks");
  // Brings the collection into the state of earlier versions, with the readable texts next to the
  // vectors.
  await storeTextsAsBefore(folder, collection, sentTexts);
  services.requests.splice(0);

  // Searches the bytes of the files, because a text that no query returns any more can still be in
  // an older file of the collection.
  const holdsTexts = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true }).some(
      (entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).includes("kitchen"),
    );
  // With the former jobs deleted, the one job to wait for is that which the repeated choice
  // starts.
  const embedAgain = async () => {
    const { blocks } = vaultDatabaseNames(vault.vaultId);
    connectionManager.getConnection(blocks).run("DELETE FROM augmentation_jobs");
    await vault.choose(ON, OPENAI);
    await vault.waitForJobs("completed");
  };
  await embedAgain();
  // Embedding again doesn't take the texts out by itself; that is left to `forgetStoredTexts`.
  expect(holdsTexts()).toBe(true);
  const { workerPool } = vault.application.coverageParts;
  await forgetStoredTexts([vault.vaultId], { connectionManager, workerPool, isStopped: () => false });
  expect(holdsTexts()).toBe(false);
  await embedAgain();
  // After the texts are gone, the vault must still recognise its vectors. Otherwise it would send
  // the notes once more, which the next line rules out.
  expect(await vault.readVectors()).toEqual(before);
  expect(services.requests).toEqual([]);
});

it("follows a way back that cuts off a job, and one of which nobody took notice", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  vault.application.key = null;
  await vault.importNotes({ plane: "It lands at midnight." });
  await vault.waitForJobs("completed", "paused");
  await vault.importNotes({ train: "It leaves at ten." });
  // Back to the state after the second import: the note on the train says "noon" again, and the
  // one on the plane stays. The job of the third import loses its ground.
  await vault.rewind(2);
  vault.enterKey("another");
  const expectAllEmbedded = async () => {
    // Coverage and vectors are checked together, since a source could be reported as embedded
    // while its vectors are those of another state.
    expect(await vault.readCoverage()).toMatchObject({ sources: [{ state: "embedded" }] });
    expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
  };
  await vi.waitFor(expectAllEmbedded, 20_000);
  const { text } = await vault.readVectors();
  expect(["noon", "midnight", "ten."].filter((word) => text.includes(word))).toEqual(["noon", "midnight"]);

  const sentTexts = () => services.requests.flatMap(({ texts }) => texts).filter((sent) => sent !== "test");
  const sentBefore = sentTexts();
  // The second argument keeps the application from being told, so the difference has to be noticed
  // at the next choice.
  await vault.rewind(1, false);
  await vault.choose(ON, OPENAI);
  await vi.waitFor(expectAllEmbedded, 20_000);
  // The state after the first import needs no text that wasn't embedded before, so going back to
  // it costs no request.
  expect(sentTexts()).toEqual(sentBefore);
});

it("has nothing left of a source that the user leaves out, until they take it in again", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  const asked = services.requests.length;
  // Leaving a source out removes its vectors as well as keeping new ones from being made.
  await vault.include(false);
  await eventually(async () => expect((await vault.readVectors()).blocks).toEqual([]));
  // The number of jobs so far is also the index of the next one, which the import below adds.
  const { length } = vault.listJobs();
  await vault.importNotes({ plane: "It lands at midnight." });
  // The job completes although it embeds nothing, so a source that is left out doesn't hold up the
  // queue.
  await eventually(async () => expect(vault.listJobs()[length]?.status).toBe("completed"));
  expect((await vault.readVectors()).blocks).toEqual([]);
  expect(await vault.readCoverage()).toMatchObject({ sources: [{ state: "left-out" }] });
  expect(services.requests).toHaveLength(asked);

  await vault.include(true);
  await eventually(async () =>
    expect(await vault.readCoverage()).toMatchObject({ sources: [{ state: "embedded" }] }),
  );
  // The note that was imported in the meantime is included, not just those embedded before.
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("keeps what a vault has until the next model is known to work", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  const broken = join(vault.folder, "broken.gguf");
  // Begins like a GGUF file, but the rest is filler, so the model can't be loaded.
  writeFileSync(broken, `GGUF${"?".repeat(2000)}`);
  await vault.choose({ ...ON, "local-embedding-enabled": true }, { "local-embedding-model-path": broken });
  await eventually(async () => expect((await vault.readCoverage()).trouble).toBe("model-unusable"));
  // The vectors of the former model may go only after the new one has embedded something.
  // Otherwise a bad file would leave the vault without any.
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("keeps vectors in the vault's semantic database where that is chosen", async () => {
  await using _ = await startEmbeddingServices();
  // With this store the vectors go into a SQLite table of the vault's semantic database and not
  // into a LanceDB folder.
  const vault = await openEmbeddedVault("sqlite-vec");
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  await vault.importNotes({ train: null });
  await vault.waitForJobs("completed", "completed");
  // The join leaves out items without a row in the vector table, so an entry whose vector was
  // removed or not yet written doesn't count.
  const readItems = () =>
    vault.application.database.connectionManager
      .getConnection(vaultDatabaseNames(vault.vaultId).semantic)
      .all<{ uid: string; model: string }>(
        `SELECT canonical_guid AS uid, model_key AS model FROM semantic_items
          JOIN sem_vec_text_768 ON item_id = id WHERE embedding_state = 'ready' ORDER BY uid`,
      );
  expect(readItems().map(({ uid }) => uid)).toEqual(vault.blocks());

  await vault.choose(ON, GEMINI);
  await vault.waitForJobs("completed", "completed", "completed");
  const model = "gemini:gemini-embedding-001";
  // Exact equality shows two things: each block has been embedded by the new model, and no row of
  // the old one is left.
  expect(readItems()).toEqual(vault.blocks().map((uid) => ({ uid, model })));
});

it("keeps from services what the user keeps from the AI", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("completed");
  const asked = services.requests.length;
  vault.setAiAccess("denied");
  await vault.importNotes({ train: "It leaves in secret." });
  // The job of the changed note completes without a request, since access was denied before the
  // import.
  await vault.waitForJobs("completed", "completed");
  // Where a job of the whole source is in the way, they go a moment later.
  await eventually(async () => expect((await vault.readVectors()).text).not.toContain("noon"));
  expect(services.requests).toHaveLength(asked);
  vault.setAiAccess("allowed");
  // Allowing access again starts a third job, which embeds what was held back.
  await vault.waitForJobs("completed", "completed", "completed");
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("doesn't wait for the key of a service that the user has given up", async () => {
  await using _ = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  vault.application.key = null;
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes(NOTES);
  await vault.waitForJobs("paused");
  vault.application.key = "secret";
  await vault.choose(ON, GEMINI);
  // The job that waited for the key of the first service is cancelled, and a new one does the work
  // with the second.
  await vault.waitForJobs("cancelled", "completed");
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("embeds with a model on this computer, as soon as its file is there", async () => {
  await using services = await startEmbeddingServices();
  const vault = await openEmbeddedVault();
  const modelPath = join(vault.folder, "tiny.gguf");
  const flags = { ...ON, "local-embedding-enabled": true };
  // The path is chosen before there is a file, and a service on the internet is set at the same
  // time. The local model must win, which the empty list of requests shows further down.
  await vault.choose(flags, { ...OPENAI, "local-embedding-model-path": modelPath });
  await vault.application.start();
  await vault.importNotes(NOTES);
  await eventually(async () => expect((await vault.readCoverage()).trouble).toBe("model-unusable"));
  // Writing the file is enough: the application finds it without another choice.
  writeEmbeddingModel(modelPath);
  await vault.waitForJobs("completed");
  expect(await vault.readVectors()).toMatchObject({ blocks: vault.blocks(), model: "local-llama:tiny.gguf" });
  expect(services.requests).toEqual([]);

  // Another model, as far as anybody can tell.
  const otherPath = join(vault.dataPath, "tiny.gguf");
  writeEmbeddingModel(otherPath);
  // The file has the same name as the first, so `local-llama:tiny.gguf` fits both. The added bytes
  // make it differ in content.
  appendFileSync(otherPath, "more");
  await vault.choose(flags, { "local-embedding-model-path": otherPath });
  // A second job proves that the change of file was noticed in spite of the equal name.
  await vault.waitForJobs("completed", "completed");
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
});

it("waits for the keyring, and goes on after the process was killed", async () => {
  // Blank lines between them make each a paragraph of its own. 2500 are too many for one batch, so
  // there is a point between batches at which to kill the process.
  const paragraphs = (count: number) =>
    Array.from({ length: count }, (_, index) => `Paragraph ${index}`).join("\n\n");
  const killed = Promise.withResolvers<void>();
  await using services = await startEmbeddingServices(({ texts }) => {
    // Requests with a single text don't count as embedding here. At the third request, a batch of
    // the long note is under way.
    if (texts.length > 1 && services.requests.length === 3) killed.resolve();
    return undefined;
  });
  const vault = await openEmbeddedVault();
  vault.application.isKeyringOpen = false;
  await vault.choose(ON, OPENAI);
  await vault.application.start();
  await vault.importNotes({ long: paragraphs(2500) });
  await vault.waitForJobs("paused");
  // A closed keyring pauses the job before anything is sent, not even a trial.
  expect(services.requests).toEqual([]);
  // Stopped first, so that the child process is the one that works on the vault.
  await vault.application.stop();

  // Runs the embedding in a process of its own, because killing it must not end the test. Its
  // output is passed on, so that a failure there can be read.
  const run = () => {
    const script = join(import.meta.dirname, "testing/doomed-embedding.ts");
    const paths = [vault.folder, vault.vaultId, vault.dataPath];
    const child = spawn(process.execPath, [script, ...paths], { stdio: ["ignore", "pipe", "pipe"] });
    child.stdout.pipe(process.stdout);
    child.stderr.pipe(process.stderr);
    return child;
  };
  const first = run();
  await killed.promise;
  // SIGKILL can't be caught, so the process gets no chance to save its progress or tidy up.
  first.kill("SIGKILL");
  await once(first, "exit");
  // The second process finds the job as the first one left it and has to finish it by itself.
  const [code] = await once(run(), "exit");
  expect(code).toBe(0);
  expect((await vault.readVectors()).blocks).toEqual(vault.blocks());
  // With 2500 blocks, up to 3500 texts may have been sent. Starting over from the beginning after
  // a late kill would go beyond that.
  const sent = services.requests.flatMap(({ texts }) => texts).filter((text) => text !== "test");
  // At most the batch that was under way when the process ended is sent twice.
  expect(sent.length).toBeLessThanOrEqual(vault.blocks().length + 1000);
  vi.unstubAllEnvs();
});
