/*
 * Runs summaries, translations and picture reading through the action registry, down to the rows
 * in a test vault. The local writer answers with the text in capitals, a remote one with “Written
 * far away.” unless a test sets `services.reply`; `services.requests` records what was sent. `run`
 * resolves once background work is through, so `listDerived` can be read right after it. Remote
 * work needs `choose` first, then a granted consent or an approved question, or nothing is sent.
 */
import { expect, it, vi } from "vitest";
import type { TextJob } from "../../../../../shared/augmentation/entry-texts.ts";
import { agentContext } from "../../../database/testing/test-contexts.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { listCutFacts } from "../../agent/approvals/list-cut-facts.ts";
import { narrow, openTexts, VAULT } from "./testing/open-texts.ts";

const REMOTE = { mode: "remote", modelId: "openai:gpt-5.4-mini" } as const;
/**
 * Covers summaries alone, so tests that translate remotely put in their own `actionIds`.
 */
const CONSENT = { modelId: REMOTE.modelId, actionIds: ["augment.summarize"] };

it("hands a summary back, and keeps it when the user wants that", async () => {
  const { addDatastore, addBlock, run, listDerived, invalidated } = await openTexts();
  const id = addBlock(addDatastore(), "a letter");
  // A summary made at once is handed back without being stored, hence the number 0 and the empty
  // list below. A missing block is skipped with a reason and doesn't fail the call.
  const summary = { sourceBlockId: id, augmentationBlockId: 0, status: "created", outputText: "A LETTER" };
  expect(await run("augment.summarize", { blockIds: [id, 99] })).toMatchObject({
    data: { augmentedBlocks: [summary, { status: "skipped", reason: "Block 99 not found in vault.db" }] },
  });
  expect(listDerived()).toEqual([]);

  // Keeping is a second call that brings the text along. One source and action have one kept text:
  // “Post.” overwrites “A letter.” and the answer is `updated`, with no second row.
  const kept = { sourceBlockId: id, actionId: "augment.summarize", outputText: "A letter." };
  expect(await run("augment.promote", kept)).toMatchObject({ data: { status: "created" } });
  expect(await run("augment.promote", { ...kept, outputText: "Post." })).toMatchObject({
    data: { status: "updated" },
  });
  expect(listDerived().map(({ content }) => content)).toEqual(["Post."]);
  expect(invalidated).toEqual([VAULT, VAULT]);
});

it("says of a summary that it covers only the beginning of its entry", async () => {
  const { addDatastore, addBlock, run, choose, texts } = await openTexts();
  // With its links, this has about 16,000 characters, more than the 12,000 that a summary reads.
  // It still gets no note, so long links must not count in full.
  const newsletter = `Tulips https://click.example.org/${"x".repeat(500)} `.repeat(30);
  const ids = ["A word", "words ".repeat(3000), newsletter].map((text) => addBlock(addDatastore(), text));
  const note = "This covers only the beginning of the entry.";
  const atOnce = await run("augment.summarize", { blockIds: ids });
  expect(atOnce).toMatchObject({ data: { augmentedBlocks: [{ outputText: "A WORD" }, { note }, {}] } });
  // Splitting gives two parts if the note occurs exactly once: for the 18,000 characters of “words
  // ”.
  expect(JSON.stringify(atOnce).split(note)).toHaveLength(2);
  choose(REMOTE);
  await texts.handleEgressConsentMutation(CONSENT, "grant");
  // A remote summary is written in the background, so this answer holds a job and no texts. The
  // note has to come from the call itself, which measures the entry.
  const later = await run("augment.summarize", { blockIds: [ids[1]] });
  expect(later).toMatchObject({ data: { note, jobId: expect.any(String) } });
});

it("has a long letter translated whole by a service that takes no more for a moment", async () => {
  const { addDatastore, addBlock, run, choose, texts, services, listDerived } = await openTexts();
  // 20 paragraphs of 1,007 characters make 20,178 with the gaps between them. That goes out in
  // four pieces, whose translations are joined by an empty line.
  const letter = Array.from({ length: 20 }, () => "It rains again. ".repeat(63).trim()).join("\n\n");
  choose(REMOTE);
  await texts.handleEgressConsentMutation({ ...CONSENT, actionIds: ["augment.translate"] }, "grant");
  // Refuses the second request alone. Its piece has to be sent again after the wait, which makes 4
  // + 1 = 5 requests; giving up would lose that part of the letter.
  services.reply = () =>
    services.requests.length === 2 ? { refusal: "rate-limit", retryAfterSeconds: 1 } : { text: "Rain." };
  await run("augment.translate", { blockIds: [addBlock(addDatastore(), letter)] });
  expect(listDerived()).toMatchObject([{ content: "Rain.\n\nRain.\n\nRain.\n\nRain." }]);
  expect(services.requests).toHaveLength(5);
});

it("leaves no text of the vault in receipts and events", async () => {
  const { registry } = await openTexts();
  const block = { sourceBlockId: 1, augmentationBlockId: 0, status: "created" };
  const output = { augmentedBlocks: [{ ...block, outputText: "A secret" }] };
  const summarize = registry.getDefinition("augment.summarize");
  // Numbers and status stay in the receipt, `outputText` goes. A promotion gets its text as input,
  // so there the input is stripped.
  expect(summarize?.sanitizeOutputForReceipt?.(output)).toEqual({ augmentedBlocks: [block] });
  const promote = registry.getDefinition("augment.promote");
  const kept = { sourceBlockId: 1, actionId: "augment.summarize" };
  expect(promote?.sanitizeInputForReceipt?.({ ...kept, outputText: "A secret" })).toEqual(kept);
});

it("reads an entry with all that lies below it", async () => {
  const { addDatastore, addBlock, run } = await openTexts();
  const datastore = addDatastore();
  const page = addBlock(datastore, "plan", { is_boundary: 1 });
  // “rest” is added before “work” but follows it by `sequence`, and “sleep” lies one level deeper.
  // The expected text shows that children are read in sequence, each with what lies below it, and
  // not by row number.
  const second = addBlock(datastore, "rest", { container: page, root_id: page, sequence: 2 });
  addBlock(datastore, "work", { container: page, root_id: page, sequence: 1 });
  addBlock(datastore, "sleep", { container: second, root_id: page, sequence: 1 });
  expect(await run("augment.summarize", { blockIds: [page] })).toMatchObject({
    data: { augmentedBlocks: [{ outputText: "PLAN\nWORK\nREST\nSLEEP" }] },
  });
});

it("translates in the background, and keeps blocks of the same name apart", async () => {
  const { addDatastore, addBlock, run, listDerived, user, workRuntime } = await openTexts();
  // Both blocks are called `same`, in different datastores. If texts were found again by name
  // alone, the second translation would overwrite the first.
  const ids = ["eins", "zwei"].map((text) => addBlock(addDatastore(), text, { source_uid: "same" }));
  const answer = await run("augment.translate", { blockIds: ids });
  expect(answer).toMatchObject({ data: { augmentedBlocks: [], jobId: expect.any(String) } });
  expect(listDerived().map(({ content }) => content)).toEqual(["EINS", "ZWEI"]);
  const [job] = await workRuntime.listJobs({}, { ctx: user });
  expect(JSON.parse(listDerived()[0]!.metadata)).toMatchObject({
    entity: { subtype: "translation", properties: { provider: "local-gguf-utility" } },
    augmentation: { source_block_id: ids[0], job_id: job!.jobId, context_snapshot_id: expect.any(String) },
  });
  expect(JSON.stringify(job)).not.toContain("EINS");
});

it("keeps each text with the entry that it was derived from, whatever that and others are called", async () => {
  const { vault, addDatastore, addBlock, run, listDerived } = await openTexts();
  const datastore = addDatastore();
  const add = (text: string, source_uid: string) => addBlock(datastore, text, { source_uid });
  // Also checks after each round that no two blocks share a name, by comparing distinct names with
  // rows. Collections refer to blocks by name, so a double would make one item point to two rows.
  const translate = async (...blockIds: number[]) => {
    await run("augment.translate", { blockIds });
    const uids = vault.all<{ uid: string }>("SELECT DISTINCT source_uid AS uid FROM block");
    expect(uids).toHaveLength(vault.get<{ count: number }>("SELECT count(*) AS count FROM block")!.count);
    return listDerived().map(({ content }) => content);
  };
  const change = (id: number, uid: string, content: string) =>
    vault.run("UPDATE block SET source_uid = ?, content = ? WHERE _id = ?", uid, content, id);
  const trip = add("eins", "untitled");
  await translate(trip, add("zwei", "other"));
  // The first entry gives up the name `untitled`, which a new one takes below. Its translation has
  // to stay with its number, so translating the newcomer adds DREI and leaves EINS alone.
  change(trip, "trip", "uno");
  // Puts the translated row into a collection by its name. Translating `trip` again has to rewrite
  // that row under the same name, or the item would lose its text; the join below finds UNO.
  const [collected] = vault.all<{ uid: string }>(
    "SELECT source_uid AS uid FROM block WHERE content = 'EINS'",
  );
  const collection_id = addRow(vault, "vault_collection", {});
  addRow(vault, "vault_collection_item", { collection_id, block_source_uid: collected!.uid });
  const untitled = add("drei", "untitled");
  expect(await translate(untitled)).toEqual(["EINS", "ZWEI", "DREI"]);
  expect(await translate(trip)).toEqual(["UNO", "ZWEI", "DREI"]);
  expect(
    vault.get("SELECT content FROM vault_collection_item JOIN block ON source_uid = block_source_uid"),
  ).toEqual({ content: "UNO" });

  // The two entries swap names. The number goes before the name, so translating `untitled` turns
  // DREI into TRE and leaves UNO as it is.
  change(untitled, "trip", "tre");
  change(trip, "untitled", "uno");
  expect(await translate(untitled)).toEqual(["UNO", "ZWEI", "TRE"]);

  // An update has brought the entry back under another number.
  vault.run("DELETE FROM block WHERE _id = ?", untitled);
  // With the old number gone, the name decides: the new block is called `trip` like the deleted
  // one, so VIER replaces TRE instead of becoming a fourth text.
  expect(await translate(add("vier", "trip"))).toEqual(["UNO", "ZWEI", "VIER"]);
});

it("tells how work in the background goes on, and what has come of it", async () => {
  const { addDatastore, addBlock, registry, texts, user, workRuntime } = await openTexts();
  const datastore = addDatastore();
  const page = addBlock(datastore, "eins", { is_boundary: 1 });
  // The children have no text, yet a thousand of them are more than is read of one block. “eins”
  // is then readable only in part, and gives a reason instead of a translation.
  for (let sequence = 0; sequence < 1000; sequence++) {
    addBlock(datastore, "", { container: page, root_id: page, sequence });
  }
  const input = { blockIds: [page, addBlock(datastore, "zwei")] };
  // Invoked without draining the queue, so that the job can first be seen as `working`.
  await registry.invoke("augment.translate", input, user, { surface: "in-app" });
  const { jobId } = (await workRuntime.listJobs({}, { ctx: user }))[0]!;
  expect(await texts.listJobs()).toMatchObject({ jobs: [{ jobId, task: "translate", state: "working" }] });
  await workRuntime.drainQueue();
  expect(await texts.listJobs()).toMatchObject({ jobs: [{ jobId, state: "completed", kept: 1, total: 2 }] });
  expect(await texts.readKept({ jobId })).toEqual({
    state: "done",
    texts: [{ sourceBlockId: input.blockIds[1], content: "ZWEI" }],
    reasons: [expect.stringContaining("Only a part of this block could be read")],
  });
});

it("keeps each text as soon as it is there, and none whose source is closed or deleted meanwhile", async () => {
  const steps: unknown[] = [];
  const { addDatastore, addBlock, run, vault, texts, listDerived } = await openTexts({
    // Runs before a text is written, which is the moment to change the vault under a running job.
    // `close` and the datastores are declared further down; that works since nothing calls this
    // before `run`.
    beforeText: async (text) => {
      const [job] = (await texts.listJobs()).jobs;
      steps.push([text, listDerived().length, job!.kept]);
      // “geheim” is in this datastore and its turn comes next, so it never reaches the writer and
      // is missing from the steps.
      if (text === "zwei") close(other);
      // Here the text being written loses its own datastore. Access has to be checked again before
      // keeping: “vier” is written but not kept, so the count stays at 3, and “fünf” fares the
      // same.
      if (text === "vier") close(last);
      if (text === "fünf") vault.run("DELETE FROM datastore WHERE _id = ?", doomed);
    },
  });
  const close = (id: number) => vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", id);
  const datastore = addDatastore();
  const other = addDatastore();
  const last = addDatastore();
  const doomed = addDatastore();
  const blockIds = [
    ...["eins", "zwei"].map((text) => addBlock(datastore, text)),
    addBlock(other, "geheim"),
    addBlock(datastore, "drei"),
    addBlock(last, "vier"),
    addBlock(doomed, "fünf"),
  ];
  await run("augment.translate", { blockIds });
  // The text, the rows in the vault and the job's own count. Both numbers rise together, which
  // shows that texts are kept one by one and not at the end.
  expect(steps).toEqual([
    ["eins", 0, 0],
    ["zwei", 1, 1],
    ["drei", 2, 2],
    ["vier", 3, 3],
    ["fünf", 3, 3],
  ]);
  expect(await texts.listJobs()).toMatchObject({ jobs: [{ state: "completed", kept: 3, total: 6 }] });
});

it("hands over what it had kept before somebody stopped it", async () => {
  const { addDatastore, addBlock, run, texts, user, workRuntime } = await openTexts({
    beforeText: async (text) => {
      if (text !== "zwei") return;
      const [{ jobId }] = (await texts.listJobs()).jobs as [TextJob];
      // Stops the job during its second text. Whether that one is still kept is left open, so the
      // checks below use `kept.length`; what isn't kept has to turn up as a reason.
      await workRuntime.cancelJob(jobId, { ctx: user });
    },
  });
  const datastore = addDatastore();
  const blockIds = ["eins", "zwei", "drei"].map((text) => addBlock(datastore, text));
  await run("augment.translate", { blockIds });
  const [job] = (await texts.listJobs()).jobs as [TextJob];
  const { texts: kept, reasons } = await texts.readKept(job);
  expect(kept[0]).toEqual({ sourceBlockId: blockIds[0], content: "EINS" });
  expect(job).toMatchObject({ state: "cancelled", kept: kept.length, total: 3 });
  expect(kept.length + reasons.length).toBe(3);
});

it("begins nothing in the background once it is cancelled", async () => {
  const { addDatastore, addBlock, texts, user, workRuntime } = await openTexts();
  const blockIds = [addBlock(addDatastore(), "eins")];
  // Aborted before the call. The signal has to be looked at before the runtime gets the work, or a
  // job would be left in the queue.
  const context = { ctx: user, executionId: "call-1", abortSignal: AbortSignal.abort() } as never;
  await expect(
    texts.handleActionInvocation({ blockIds }, context, "augment.translate", workRuntime),
  ).rejects.toThrow("cancelled");
  expect(await workRuntime.listJobs({}, { ctx: user })).toEqual([]);
});

// The provider ends at the first colon, since a model can have one in its own name. The second
// model is reached through the local service, yet needs consent like the first.
it.each([
  ["openai", "gpt-5.4-mini", "openai"],
  ["ollama-cloud", "glm-4.6:cloud", "local"],
])("sends nothing before the user has agreed to %s and this use", async (providerKind, model, service) => {
  const modelId = `${providerKind}:${model}`;
  const consents = { modelId, actionIds: ["augment.summarize"] };
  const { addDatastore, addBlock, run, listDerived, choose, texts, services } = await openTexts();
  const blockIds = [addBlock(addDatastore(), "a letter")];
  services.localModels = [{ id: "glm-4.6:cloud" }];
  choose({ mode: "remote", modelId });
  expect(await run("augment.summarize", { blockIds })).toMatchObject({ success: false });
  await texts.handleEgressConsentMutation(consents, "grant");
  expect(await texts.handleGetEgressConsent(consents)).toEqual({ granted: true, providerKind });
  // Consent for summaries doesn't stretch to translations, even with the same model.
  expect(await run("augment.translate", { blockIds })).toMatchObject({ success: false });
  expect(services.requests).toEqual([]);

  expect(await run("augment.summarize", { blockIds })).toMatchObject({ success: true });
  expect(services.requests).toMatchObject([{ service, modelId: model }]);
  expect(listDerived()).toMatchObject([{ content: "Written far away." }]);

  const consent = { modelId, actionId: "augment.summarize", providerKind };
  expect(await texts.listConsents()).toMatchObject({ consents: [consent] });
  await texts.handleEgressConsentMutation(consents, "revoke");
  expect(await texts.listConsents()).toEqual({ consents: [] });
  expect(await run("augment.summarize", { blockIds })).toMatchObject({ success: false });
  expect(services.requests).toHaveLength(1);
});

it("takes the yes of whoever is asked for this one run and the model that the question names", async () => {
  const { addDatastore, addBlock, choose, listDerived, registry, run, services } = await openTexts();
  const blockIds = [addBlock(addDatastore(), "ein Brief")];
  const onQuestion = vi.fn();
  const requestApproval = async (question: object) => {
    onQuestion(question);
    return { status: "approved" } as const;
  };
  registry.setHITLAdapter({ requestApproval });
  choose(REMOTE);
  const agent = agentContext("trusted", VAULT).withEnvironment({ activeVaultId: VAULT });
  const translate = () => run("augment.translate", { blockIds }, agent);

  expect(await translate()).toMatchObject({ success: true });
  expect(listDerived()).toMatchObject([{ content: "Written far away." }]);
  expect(await translate()).toMatchObject({ success: true });
  // A yes holds for one run, so the second translation asks again.
  expect(onQuestion).toHaveBeenCalledTimes(2);
  expect(services.requests).toHaveLength(2);

  const refusal = {
    error: {
      message:
        "Nothing was sent, since Anthropic may not have these texts. Choose “Sum up or translate” at an entry once: going on there allows it.",
    },
  };
  // Changes the model while the question is open. The approved card names the former provider, so
  // the yes must not count for the new one.
  onQuestion.mockImplementation(() => choose({ mode: "remote", modelId: "anthropic:claude-sonnet-4-6" }));
  expect(await translate()).toMatchObject(refusal);
  // A standing approval skips the question, so the count stays at three. It doesn't say who may
  // get the texts, and so can't replace consent.
  registry.setStandingApprovals(() => ({ "augment.translate": { sideEffectClass: "write", grantedAt: 1 } }));
  expect(await translate()).toMatchObject(refusal);
  expect(onQuestion).toHaveBeenCalledTimes(3);
  expect(services.requests).toHaveLength(2);
});

it("ends what an agent was allowed once a lasting consent is withdrawn", async () => {
  const { addDatastore, addBlock, choose, registry, run, services, texts } = await openTexts();
  const datastore = addDatastore();
  const blockIds = ["eins", "zwei"].map((text) => addBlock(datastore, text));
  const consents = { ...CONSENT, actionIds: ["augment.translate"] };
  registry.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  choose(REMOTE);
  await texts.handleEgressConsentMutation(consents, "grant");
  // Withdraws the consent while the first of two texts is being answered. The agent's question was
  // approved as well; if that still counted, “zwei” would make a second request.
  services.reply = async () => {
    await texts.handleEgressConsentMutation(consents, "revoke");
    return { text: "One" };
  };
  const agent = agentContext("trusted", VAULT).withEnvironment({ activeVaultId: VAULT });
  await run("augment.translate", { blockIds }, agent);
  expect(services.requests).toHaveLength(1);
});

it("reads for nobody what is kept away from AI, once it would be sent or kept", async () => {
  const { addDatastore, addBlock, run, listDerived, choose, texts, services, user, workRuntime } =
    await openTexts();
  // The user may sum up a `denied` entry locally, as that is neither sent nor kept. A translation
  // would be kept, so its job fails, and so does a promotion.
  const blockIds = [addBlock(addDatastore("denied"), "a secret")];
  expect(await run("augment.summarize", { blockIds })).toMatchObject({
    data: { augmentedBlocks: [{ outputText: "A SECRET" }] },
  });
  await run("augment.translate", { blockIds });
  expect(await workRuntime.listJobs({}, { ctx: user })).toMatchObject([
    { status: "failed", error: { message: expect.stringContaining("kept away from AI") } },
  ]);
  const promotion = { sourceBlockId: blockIds[0], actionId: "augment.summarize", outputText: "A SECRET" };
  expect(await run("augment.promote", promotion)).toMatchObject({ success: false });
  choose(REMOTE);
  await texts.handleEgressConsentMutation(CONSENT, "grant");
  await run("augment.summarize", { blockIds });
  expect(services.requests).toEqual([]);
  expect(listDerived()).toEqual([]);
});

it("keeps callers to their datastores, also in the background", async () => {
  const { addDatastore, addBlock, run, listDerived, user } = await openTexts();
  const open = addDatastore();
  const closed = addDatastore();
  const blockIds = [addBlock(open, "open"), addBlock(closed, "closed")];
  // The caller is limited to one datastore. The job does its work apart from the call, so the
  // limit has to travel with it; otherwise CLOSED would be listed, too.
  await run("augment.translate", { blockIds }, narrow(user, open));
  expect(listDerived().map(({ content }) => content)).toEqual(["OPEN"]);
  const promotion = { sourceBlockId: blockIds[1], actionId: "augment.summarize", outputText: "x" };
  expect(await run("augment.promote", promotion, narrow(user, open))).toMatchObject({ success: false });
});

it("tells an agent of a closed entry as little as of one that isn't there, and asks nobody about either", async () => {
  const { addDatastore, addBlock, choose, registry, run, texts } = await openTexts();
  const requestApproval = vi.fn(async () => ({ status: "approved" }) as const);
  registry.setHITLAdapter({ requestApproval });
  const agent = agentContext("trusted", VAULT).withEnvironment({ activeVaultId: VAULT });
  const letter = "words ".repeat(3000);
  const open = addBlock(addDatastore(), letter);
  const closed = addBlock(addDatastore("denied"), letter);
  const missing = closed + 1;
  // Puts a word in place of the block's number, so that the answers for the closed and the missing
  // block can be compared letter by letter. Another status or reason would betray that the closed
  // one exists.
  const seen = async (id: number, actionId: string, input: object) => {
    const result = await run(actionId, input, agent);
    return JSON.stringify(result.success ? result.data : result.error).replaceAll(String(id), "this");
  };
  const [ofClosed, ofMissing] = await Promise.all(
    [closed, missing].map((id) => {
      const promotion = { sourceBlockId: id, actionId: "augment.summarize", outputText: "A letter" };
      return seen(id, "augment.promote", promotion);
    }),
  );
  expect(ofClosed).toContain("There is no block this here.");
  expect(ofClosed).toBe(ofMissing);
  expect(requestApproval).not.toHaveBeenCalled();

  const sumUp = (id: number) => seen(id, "augment.summarize", { blockIds: [open, id] });
  expect(await sumUp(closed)).toBe(await sumUp(missing));
  choose(REMOTE);
  await texts.handleEgressConsentMutation(CONSENT, "grant");
  // This is the note for a single entry, though three were asked for and the closed one is just as
  // long. Had that been counted, the note would list numbers, `closed` among them.
  expect(await run("augment.summarize", { blockIds: [open, closed, missing] }, agent)).toMatchObject({
    data: { note: "This covers only the beginning of the entry." },
  });
});

it("says that nothing can read pictures, and writes nothing", async () => {
  const { addDatastore, addBlock, run, listDerived } = await openTexts();
  const datastore = addDatastore();
  // A picture that nothing can read and a text without a picture fail for different reasons, each
  // in its own result, while the call itself goes through.
  const blockIds = [addBlock(datastore, "res://0123abcd.png"), addBlock(datastore, "no picture")];
  expect(await run("augment.ocr", { blockIds, options: { persistDerived: true } })).toMatchObject({
    data: {
      augmentedBlocks: [
        { status: "failed", reason: expect.stringContaining("Nothing is installed") },
        { status: "failed", reason: expect.stringContaining("requires a resource for action augment.ocr") },
      ],
    },
  });
  expect(listDerived()).toEqual([]);
});

it("tells what is read, and who gets the text, before an agent may send it", async () => {
  const { addDatastore, addBlock, choose, texts } = await openTexts();
  const open = addDatastore();
  const inDiary = addBlock(addDatastore(), "Diary");
  const blockIds = [addBlock(open, `Letter\n${"x".repeat(4000)}`), inDiary];
  const reader = { isForAi: true, datastoreIds: [open] };
  const describe = (ids = blockIds) =>
    texts.describeEgress({ blockIds: ids }, "augment.translate", VAULT, reader);
  // Alone, an entry outside the reader's datastores counts as not found. Next to a readable one it
  // is left out, and the card says 1.
  await expect(describe([inDiary])).rejects.toThrow("None of these blocks was found");
  const card = await describe();
  expect(Object.keys(card)).toEqual(["action", "description", "inputSummary"]);
  expect(card.inputSummary).toMatchObject([{ label: "Entries", value: "1" }]);
  // The fact shows a number and gives the titles on request. The title here is the first line,
  // without the 4,000 characters below it.
  expect(listCutFacts(card)[0]?.readWhole()).toBe("Letter");
  choose(REMOTE);
  expect(await describe()).toMatchObject({
    summary: "Remote augmentation — sends 1 block(s) to openai",
    impact: expect.stringMatching(/estimated cost ~\$0\.00\d+\.$/),
  });
});

it("says beforehand how much is read, and of what only a part", async () => {
  const { addDatastore, addBlock, texts } = await openTexts();
  const datastore = addDatastore();
  const short = addBlock(datastore, "a letter");
  const long = addBlock(datastore, "x".repeat(20_000));
  const plan = (actionId: string, ...blockIds: number[]) => texts.plan({ actionId, blockIds });
  // 8 characters and the first 12,000 of 20,000 make 12,008. The second title stops at 100
  // characters.
  expect(await plan("augment.summarize", short, long)).toEqual({
    blockIds: [short, long],
    titles: ["a letter", "x".repeat(100)],
    leftOutCount: 0,
    chars: 12_008,
    isShortened: true,
    writer: { kind: "local", isReady: true },
  });
  expect(await plan("augment.translate", long)).toMatchObject({ chars: 20_000, isShortened: false });
  const endless = addBlock(datastore, "x".repeat(400_001));
  // A text too long to be translated whole is left out and counted, not cut, so its 400,001
  // characters add nothing to `chars`.
  expect(await plan("augment.translate", long, endless)).toMatchObject({ leftOutCount: 1, chars: 20_000 });
});
