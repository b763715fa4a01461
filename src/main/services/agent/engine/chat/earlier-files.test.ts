/*
 * Checks what later questions of a conversation are told of files, pictures and entries that went
 * with earlier ones, and how the model gets at their text. Each test asks through started chats
 * and then looks at what was sent to the model. Scripted replies play the model and choose the
 * next tool call from the text sent so far. Requests pile up across questions, so some tests empty
 * the list before a later one.
 */
import { expect, it } from "vitest";
import { textAt, tinyPdf } from "../../../../features/import-v2/shared/pdf/testing/tiny-pdf.ts";
import { testAction } from "../../../action-registry/testing/test-action.ts";
import { DEFAULT_SYSTEM_AGENT } from "../../agents/default-system-agent.ts";
import { createAttachmentActions } from "../../attachments/actions/create-attachment-actions.ts";
import { RunScopes } from "../../attachments/actions/run-scopes.ts";
import { provideDatabases } from "../../attachments/testing/provide-databases.ts";
import { fileRef } from "../../attachments/testing/start-attachments.ts";
import type { Replying } from "../../testing/model-services.ts";
import { openAttachmentServices } from "./testing/open-attachment-services.ts";
import { startChats } from "./testing/start-chats.ts";

const MODEL = { modelId: "google/gemini-3-pro" };
const PIXEL = "R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
const PDF = tinyPdf([textAt(9, 9, "Feed the heron")]);

/** With so many tools that a model has to search for most of them. */
async function startReading() {
  // Chats and actions have to share this instance. With two, the scope that is begun for a run
  // would be unknown to the tools that it calls.
  const runScopes = new RunScopes();
  const services = await openAttachmentServices();
  const { workspaceService } = services;
  const chats = await startChats({
    runScopes,
    // The tools below get the same services, so they read the files that the chats have stored.
    openAttachmentServices: async () => services,
    workspaces: { listAttached: (place) => workspaceService.listAttached(place) },
  });
  const others = Array.from({ length: 40 }, (_, index) => testAction({ id: `birds.count${index}` }));
  const openServices = async () => services;
  for (const action of [...createAttachmentActions({ openServices, runScopes }), ...others]) {
    chats.registry.register(action);
  }
  return { ...chats, workspaceService };
}

/** Looks which files there are, and reads the first one. */
const readFirstFile: Replying = ({ sent }) => {
  // The latest stage is checked first, because each request repeats what came before: once the
  // text is there it answers, with both ids it reads, and otherwise it lists the files.
  if (sent.includes("Feed the heron")) return { text: "It says to feed the heron." };
  // \W+ skips whatever quotes, colons and escapes stand between key and value. Without a match the
  // id is undefined, which leads to the listing.
  const [, workspaceId] = /workspaceId\W+([\w-]{36})/.exec(sent) ?? [];
  const [, logicalPath] = /logicalPath\W+([\w-]+\.pdf)/.exec(sent) ?? [];
  return workspaceId && logicalPath
    ? { calls: [{ name: "fs_workspace_read", input: { workspaceId, logicalPath } }] }
    : { calls: [{ name: "fs_workspace_list", input: {} }] };
};

it.each([
  ["its sources were narrowed", (notes: number) => ({ datastoreIds: [notes] })],
  ["nothing of the vault may be read any more", () => ({ tagIds: [1] })],
])("reads what was attached to the first question for a later one, after %s", async (_case, narrow) => {
  const { ask, notes, services } = await startReading();
  await ask("What is this?", { ...MODEL, attachmentRefs: [fileRef("plan.pdf", PDF, "")] });
  // The first question carries the text of its file itself, so nothing has to point to the listing
  // tool.
  expect(services.requests[0]!.sent).toContain("Feed the heron");
  expect(services.requests[0]!.sent).not.toContain("fs.workspace.list");

  // Emptied in place, so that index 0 below is the first request of the second question.
  services.requests.length = 0;
  services.reply = readFirstFile;
  await ask("What does the plan say?", { ...MODEL, scopeParams: narrow(notes) });
  expect(services.requests[0]!.sent).toContain("- plan.pdf");
  // The name is there but not the text. That the last request has it shows that it came through a
  // tool call.
  expect(services.requests[0]!.sent).not.toContain("Feed the heron");
  expect(services.requests.at(-1)!.sent).toContain("Feed the heron");
});

it("names only the latest files to a model that has hardly room for more", async () => {
  const { agents, ask, services } = await startReading();
  // Registers the default agent anew with a window of 4000, small enough that ten long names don't
  // all fit.
  await agents.registerAgent({ ...DEFAULT_SYSTEM_AGENT, contextWindow: 4000 });
  // Each name has 65 characters: two for the number and space, three times 20, and three for the
  // ending.
  const names = Array.from({ length: 10 }, (_, index) => `${index} ${"letter to the heron ".repeat(3)}.md`);
  await ask("What is this?", { ...MODEL, attachmentRefs: names.map((name) => fileRef(name, "Hi")) });
  await ask("And what else?", MODEL);
  const { sent } = services.requests.at(-1)!;
  // The dash and digit are part of the pattern, so each listed file counts once, though its name
  // has the phrase three times. Four of the ten are left.
  expect(sent.match(/- \d letter to the heron/g)).toHaveLength(4);
  // The prompt uses the dotted id, while the scripted model calls the same tool as
  // fs_workspace_list.
  expect(sent).toContain("To read the rest: fs.workspace.list");
});

it("isn't led to pictures of earlier questions, of which it would get the bytes", async () => {
  const { ask, services } = await startReading();
  const upload = { fileName: "dot.gif", mimeType: "image/gif", data: PIXEL };
  const picture = { type: "image", source: { type: "pendingUpload", upload } } as const;
  await ask("What is this?", { ...MODEL, attachmentRefs: [picture] });
  await ask("And where?", MODEL);
  expect(services.requests.at(-1)!.sent).toContain("dot.gif (a picture");
  expect(services.requests.at(-1)!.sent).not.toContain("fs_workspace_read");
});

it("stores the files of a question once, however often its answer is tried", async () => {
  const { ask, services, workspaceService, stores, threadId } = await startReading();
  const attachmentRefs = [fileRef("plan.pdf", PDF, ""), fileRef("b.md", "B")];
  // An answer that is cut off makes the question fail, after its files have been stored.
  services.reply = () => ({ text: "It", ending: "cut" });
  const attempt = () => ask("What is this?", { ...MODEL, attachmentRefs });
  await expect(attempt()).rejects.toThrow();
  await expect(attempt()).rejects.toThrow();
  services.reply = () => ({ text: "A plan." });
  await attempt();
  expect(services.requests.at(-1)!.sent).toContain("Feed the heron");
  // The failed attempts belong to the same question, so its own files must not be listed as those
  // of an earlier one.
  expect(services.requests.at(-1)!.sent).not.toContain("attached to earlier questions");
  // Three attempts were made with two files. A copy stored by a later attempt would make this list
  // longer than the question's two grants.
  const files = await workspaceService.listFilesOfThread(threadId);
  const [question] = await stores.messageStore.getMessages(threadId);
  const grantIds = (question?.attachments ?? []).map(({ grantId }) => grantId);
  // Both may have been stored in the same millisecond.
  expect(files.map(({ grantId }) => grantId).sort()).toEqual(grantIds.sort());
});

/**
 * The rows run from "Baker 1,-0.50" to "Baker 700,-699.50". "Baker 700" stands only in the last
 * one, so seeing it proves that the end was reached.
 */
const STATEMENT = Array.from(
  { length: 700 },
  (_, row) => `2026-01-02,Baker ${row + 1},-${row}.50,EUR,1371.77`,
);

/** Has each text read on until its last row is there. */
const readToLastRow: Replying = ({ sent }) => {
  if (sent.includes("Baker 700")) return { text: "There it is." };
  const read = (input: object) => ({ calls: [{ name: "fs_workspace_read", input }] });
  // Requests repeat the offers of earlier parts. Only the last one leads on: taking the first
  // would read the same part again and again.
  const [, logicalPath, offset] = [...sent.matchAll(/logicalPath ([\w.-]+), offset (\d+)/g)].at(-1) ?? [];
  if (offset) return read({ logicalPath, offset: Number(offset) });
  // Before any offer to read on, the file has to be found: by its path if one has been sent, or
  // else through the listing.
  const [, path] = /logicalPath\W+([\w-]+\.csv)/.exec(sent) ?? [];
  return path ? read({ logicalPath: path }) : { calls: [{ name: "fs_workspace_list", input: {} }] };
};

it.each([
  ["A service", MODEL, 0],
  ["A small model", { modelId: "qwen3-8b" }, 8192],
  ["A very small model", { modelId: "qwen3-8b" }, 4096],
])("%s gets the beginnings of all long texts, and can read on", async (_case, model, contextWindow) => {
  const { addBlock, ask, parts, services, stores, threadId } = await startReading();
  provideDatabases(parts.dbInfra);
  // Set in every case, but only the rows that ask qwen3-8b use it. The 0 of the first row just
  // tells it from the others.
  services.runningModels = new Map([["qwen3-8b", contextWindow]]);
  // Nine characters repeated 4000 times make a text of 36,000.
  const blockId = addBlock("玫瑰在花園裡開放。".repeat(4000));
  const attachmentRefs = [
    fileRef("bank.csv", STATEMENT.join("\n"), "text/csv"),
    { type: "block" as const, blockId },
  ];
  // It would get only a few lines at a time.
  const readsToTheEnd = contextWindow !== 4096;
  services.reply = readsToTheEnd ? readToLastRow : () => ({ text: "Bread." });
  await ask("What is this?", { ...model, attachmentRefs });
  // Found by the question and not by position. The pattern wants the beginnings of both
  // attachments in this one request, the statement before the entry.
  expect(services.requests.find(({ sent }) => sent.includes("What is this?"))?.sent).toMatch(
    /Baker 1,.*Baker 2,.*玫瑰在花園裡開放。玫瑰/,
  );
  const [question] = await stores.messageStore.getMessages(threadId);
  expect(question?.attachments).toMatchObject([
    { name: "bank.csv", canBeReadOn: readsToTheEnd },
    { canBeReadOn: readsToTheEnd },
  ]);
  // What follows needs a model that reads on, which the window of 4096 rules out.
  if (!readsToTheEnd) return;
  expect(services.requests.at(-1)?.sent).toContain("Baker 700");
  await ask("And what was last?", model);
  // The last row has to come after the new question, so having it in the history before is not
  // enough.
  expect(services.requests.at(-1)?.sent).toMatch(/And what was last\?.*Baker 700/);
});

it("knows the entries of earlier questions by their titles, as far as they are still open to it", async () => {
  const { addBlock, addDatastore, ask, parts, services, vault } = await startReading();
  provideDatabases(parts.dbInfra);
  // A datastore of its own, so that the letter can be closed while the diary stays open.
  const secrets = addDatastore();
  const diary = addBlock("# Heron diary\nIt stood there.");
  // 137 characters, long enough that the list shortens the title with an ellipsis, as expected
  // below.
  const letter = addBlock(`Letter to the heron ${"by the river ".repeat(9)}`, { datastore: secrets });
  const attachmentRefs = [diary, letter].map((blockId) => ({ type: "block" as const, blockId }));
  await ask("What is this?", { ...MODEL, attachmentRefs });
  expect(services.requests[0]!.sent).not.toContain("earlier questions");
  // Returns the first request of the new question, before any tool could have added to it.
  const askLater = async (question: string, request = {}) => {
    services.requests.length = 0;
    await ask(question, { ...MODEL, ...request });
    return services.requests[0]!.sent;
  };
  const later = await askLater("And what else?");
  expect(later).toContain(`- Heron diary (rootId ${diary})`);
  expect(later).toMatch(new RegExp(`- Letter to the heron .*… \\(rootId ${letter}\\)`));
  expect(later).toContain("vault_getDocument");
  // Changed in the database between two questions, so the next run has to find the denial there by
  // itself.
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", secrets);
  const closed = await askLater("And now?");
  expect(closed).toContain("- Heron diary");
  expect(closed).not.toContain("Letter to the heron");
  // Narrowed to a tag, the conversation no longer names even the diary, whose datastore is still
  // open.
  expect(await askLater("Without the vault?", { scopeParams: { tagIds: [1] } })).not.toContain(
    "- Heron diary",
  );
});
