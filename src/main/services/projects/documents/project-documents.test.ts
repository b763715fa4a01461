/*
 * Runs the documents of projects through a started service, from creating and naming them to
 * saving, searching and listing. Each test opens a project of its own with `openProject`, whose
 * helpers work on the default document unless they get a `viewId`. Refusals are compared as
 * returned values, and afterwards the paragraphs are often read again to show that nothing was
 * written.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { ProjectIpcChannel } from "../../../../../shared/channels/projects.ts";
import { DOCUMENT_HAS_CHANGED, revisionOf } from "../../../../../shared/projects/document-revision.ts";
import type {
  DocumentRow,
  FoundDocument,
  LatestDocument,
} from "../../../../../shared/projects/project-documents.ts";
import {
  datastoreWriteLockKey,
  getDatastoreWriteLock,
} from "../../datastore/write-lock/get-datastore-write-lock.ts";
import { startProjects, VAULT } from "../testing/start-projects.ts";

/**
 * Besides what `startProjects` gives, the helpers returned here are bound to one new project.
 */
async function openProject() {
  const started = await startProjects();
  const { addProject, service } = started;
  const projectId = await addProject();
  return {
    ...started,
    projectId,
    list: async (viewId?: string) => (await service.listDocumentBlocks(VAULT, projectId, viewId)).blocks,
    texts: async (viewId?: string) =>
      (await service.listDocumentBlocks(VAULT, projectId, viewId)).blocks.map(({ content }) => content),
    // A plain string becomes a row without `sourceUid`, so it names no paragraph that is already
    // there. Without a `basis`, the document is written whatever its revision.
    replace: (texts: readonly (string | DocumentRow)[], viewId?: string, basis?: string) => {
      const rows = texts.map((text) => (typeof text === "string" ? { content: text } : text));
      return service.replaceDocumentContent(VAULT, projectId, rows, viewId, { basis });
    },
    async addView(name: string, viewId?: string) {
      const created = await service.createDocumentView(VAULT, projectId, name, { viewId });
      // A refusal becomes an exception, so tests get the view itself and can expect a rejection.
      if (!created.success) throw new Error(created.error);
      return created.view;
    },
  };
}

it("A project has its own document and named ones, each with its paragraphs", async () => {
  const { addView, projectId, service, texts } = await openProject();
  const { rootUid } = await service.getDocumentRoot(VAULT, projectId);
  const plans = await addView("  Plans ");
  const notes = await addView("Notes");
  // The name is trimmed, and `sequence` starts at 0 with the first named document; the default one
  // isn't counted.
  expect([plans.name, plans.sequence, notes.sequence]).toEqual(["Plans", 0, 1]);
  for (const [content, viewId] of [["one"], ["two"], ["a plan", plans.id]] as const) {
    await service.createDocumentBlock(VAULT, projectId, { content, ...(viewId && { viewId }) });
  }
  expect(await texts()).toEqual(["one", "two"]);
  // The default document can be read by its own id as well as without any.
  expect(await texts(rootUid!)).toEqual(["one", "two"]);
  expect(await texts(plans.id)).toEqual(["a plan"]);

  await service.renameDocumentView(VAULT, projectId, notes.id, " Diary ");
  expect(await service.deleteDocumentView(VAULT, projectId, plans.id)).toEqual({ success: true });
  const { views } = await service.listDocumentViews(VAULT, projectId);
  expect(views.map(({ id, name, isDefault }) => [id, name, isDefault])).toEqual([
    [rootUid, "Document", true],
    [notes.id, "Diary", false],
  ]);
  // Reading a deleted document gives an empty list, not an error.
  expect(await texts(plans.id)).toEqual([]);
  // Diary still has 1. Counting the named documents that are left would give 1 a second time, so
  // the next number has to be 2.
  expect((await addView("Later")).sequence).toBe(2);
});

it("Nothing but a document of the project is opened as one", async () => {
  const { addProject, addView, list, projectId, service, vault } = await openProject();
  const { rootUid, datastoreId } = await service.getDocumentRoot(VAULT, projectId);
  const other = await service.getDocumentRoot(VAULT, await addProject("Other"));
  await service.createDocumentBlock(VAULT, projectId, { content: "text" });
  const [paragraph] = await list();
  // This block belongs to the same datastore and has a uid like that of a root, but it isn't a
  // document.
  const { uid } = vault.get<{ uid: string }>(
    "SELECT source_uid AS uid FROM block WHERE datastore = ? AND source_uid LIKE '%_annotations_root'",
    datastoreId,
  )!;
  // In turn: a root of another kind, a paragraph, the default document of another project, and an
  // id that nothing has.
  for (const viewId of [uid, paragraph!.sourceUid, other.rootUid!, "unknown"]) {
    const root = await service.getDocumentRoot(VAULT, projectId, viewId);
    // The datastore is still told, so a missing document can be distinguished from a missing
    // project.
    expect(root).toEqual({ rootUid: null, rootBlockId: null, datastoreId });
    const added = await service.createDocumentBlock(VAULT, projectId, { content: "x", viewId });
    expect(added).toEqual({ success: false, error: "Document root not found" });
    expect(await service.deleteDocumentView(VAULT, projectId, viewId)).toMatchObject({ success: false });
  }
  // An unknown id and the id of a paragraph are both refused when renaming, but with different
  // errors.
  const refusals = [
    [service.createDocumentView(VAULT, projectId, "  "), "Document name is required"],
    [service.createDocumentView(VAULT, 99, "x"), "Project datastore not found"],
    [service.renameDocumentView(VAULT, projectId, rootUid!, "x"), "The default document cannot be renamed"],
    [service.deleteDocumentView(VAULT, projectId, rootUid!), "The default document cannot be deleted"],
    [service.renameDocumentView(VAULT, projectId, "unknown", "x"), "Document not found"],
    [service.renameDocumentView(VAULT, projectId, paragraph!.sourceUid, "x"), "Not a named document"],
  ] as const;
  for (const [answer, error] of refusals) expect(await answer).toEqual({ success: false, error });
  // The first call chooses the id of the new document; the second asks for the same id and has to
  // fail.
  const { id } = await addView("Plans", "my-plans");
  await expect(addView("Plans again", id)).rejects.toThrow("already a document");
});

it("A changed paragraph reads the same for everybody, and one out of reach is no success", async () => {
  const { addView, list, projectId, replace, service, texts } = await openProject();
  // Content and markdown differ at first, so the update below shows that both are replaced and no
  // old bold text stays behind in one of them.
  await replace([{ content: "Be brief", markdown: "**Be brief**" }, "second"]);
  const [first, second] = await list();
  await service.updateDocumentBlock(VAULT, projectId, first!.sourceUid, "Be kind");
  expect((await list())[0]).toMatchObject({ content: "Be kind", markdown: "Be kind" });

  const { id } = await addView("Plans");
  await replace(["a plan"], id);
  const [plan] = await list(id);
  const notFound = { success: false, error: "Block not found" };
  // Changing and deleting single paragraphs reaches the default document alone. The id is a real
  // one, but its paragraph is in Plans.
  expect(await service.updateDocumentBlock(VAULT, projectId, plan!.sourceUid, "lost")).toEqual(notFound);
  expect(await service.deleteDocumentBlock(VAULT, projectId, plan!.sourceUid)).toEqual(notFound);
  expect(await texts(id)).toEqual(["a plan"]);

  // Deleting a second time succeeds too, as the paragraph is gone either way. That differs from a
  // paragraph that exists in another document.
  for (const _ of ["there", "gone"]) {
    const deleted = await service.deleteDocumentBlock(VAULT, projectId, second!.sourceUid);
    expect(deleted).toEqual({ success: true });
  }
  expect(await texts()).toEqual(["Be kind"]);
});

it("What the editor saves keeps each paragraph's block and tells what it is", async () => {
  const { list, replace } = await openProject();
  await replace([{ sourceUid: "own", content: "Garden", markdown: "## Garden" }, "Soil", "Seeds"]);
  const [heading, soil, seeds] = await list();
  expect(heading).toMatchObject({
    sourceUid: "own",
    markdown: "## Garden",
    metadata: { entity: { type: "Note", subtype: "heading", properties: { heading_level: 2 } } },
  });

  const kept = { sourceUid: seeds!.sourceUid };
  // Four cases in one save: a row with nothing but an id, a new text, a known paragraph without
  // its metadata, and an id used for the second time. Soil is missing from the rows and so is
  // deleted.
  await replace([kept, "new", { ...heading!, metadata: null }, { ...kept, content: "copy" }]);
  const after = await list();
  expect(after.map(({ content }) => content)).toEqual(["Seeds", "new", "Garden", "copy"]);
  // A paragraph that was only moved keeps everything but its place, its edited time included.
  expect(after[0]).toEqual({ ...seeds, sequence: 0 });
  // Null as metadata doesn't wipe out what is known of the heading.
  expect(after[2]).toEqual({ ...heading, sequence: 2 });
  // The second row with the same id gets a new one, so no two paragraphs share it.
  expect(new Set(after.map(({ sourceUid }) => sourceUid)).size).toBe(4);
  expect(after.map(({ sourceUid }) => sourceUid)).not.toContain(soil!.sourceUid);
  // Soil is gone by now and the row brings no text that could be written. The whole save is
  // refused, and the document stays as it was.
  expect(await replace([{ sourceUid: soil!.sourceUid }])).toMatchObject({ success: false });
  expect(await list()).toEqual(after);

  await replace([{ sourceUid: "own", markdown: "```js\nsow()\n```" }]);
  expect((await list())[0]!.metadata).toMatchObject({ propertyFlags: { hasCodeBlock: true } });
  // What is noted about a paragraph follows its markdown: without the fence, the flag for code
  // goes away.
  await replace([{ sourceUid: "own", markdown: "Sow" }]);
  expect((await list())[0]!.metadata).not.toHaveProperty("propertyFlags");
});

it("A document that changed since it was read is not overwritten, nor one that is being written", async () => {
  const { list, projectId, replace, service, texts } = await openProject();
  await replace(["one"]);
  // This revision covers one paragraph. The one added next makes it outdated, so the save is
  // refused.
  const basis = revisionOf(await list());
  await service.createDocumentBlock(VAULT, projectId, { content: "by an agent" });
  const refused = { success: false, error: DOCUMENT_HAS_CHANGED };
  expect(await replace(["mine"], undefined, basis)).toEqual(refused);
  expect(await texts()).toEqual(["one", "by an agent"]);
  expect(await replace(["mine"], "unknown")).toEqual({ success: false, error: "Document root not found" });

  const { datastoreId } = await service.getDocumentRoot(VAULT, projectId);
  // The test holds the lock itself, as another writer to this datastore would.
  const release = await getDatastoreWriteLock().acquire(datastoreWriteLockKey(datastoreId!));
  // The revision is read before the save begins to wait. It still fits later, since nothing else
  // is written meanwhile.
  const replaced = replace(["mine"], undefined, revisionOf(await list()));
  // Reading doesn't wait for the lock, and shows that the save hasn't happened yet.
  expect(await texts()).toEqual(["one", "by an agent"]);
  release();
  expect(await replaced).toEqual({ success: true });
  expect(await texts()).toEqual(["mine"]);
});

it("What is written in projects is found by its words and by the names of documents", async () => {
  const { addDatastore, addProject, addView, ask, projectId, replace, service } = await openProject();
  // This text is outside the projects. It alone contains "planted", so the last search below must
  // find nothing.
  addDatastore("Notes", ["The hedge was planted."]);
  const { rootUid } = await service.getDocumentRoot(VAULT, projectId);
  await replace(["Water the beds", "Plant a **hedge** in May", "A hedge of roses"]);
  const [, hedge] = (await service.listDocumentBlocks(VAULT, projectId)).blocks;
  const plans = await addView("Hedges");
  await replace(["Roses"], plans.id);
  await service.createDocumentBlock(VAULT, await addProject("House"), { content: "Paint the fence" });

  const find = async (query: string) => {
    const { documents } = (await ask(ProjectIpcChannel.FIND_IN_DOCUMENTS, { query })) as {
      documents: FoundDocument[];
    };
    // Sorted by name, the results don't depend on which document was written last.
    return documents.toSorted((one, other) => one.documentName.localeCompare(other.documentName));
  };
  // Both words have to be in the same paragraph, in whatever order; "A hedge of roses" has just
  // one of them.
  expect(await find("hedge plant")).toMatchObject([
    { projectId, projectName: "Garden", documentId: rootUid, sourceUid: hedge!.sourceUid },
  ]);
  // Two paragraphs of the default document fit, yet it is listed once. Hedges is found by its
  // name, as its text is only "Roses".
  expect((await find("hedge")).map(({ documentName }) => documentName)).toEqual(["Document", "Hedges"]);
  expect(await find("fence")).toMatchObject([{ projectName: "House", text: "Paint the fence" }]);
  expect(await find("planted")).toEqual([]);
});

it("Tells where somebody wrote last, in projects that are worked on", async () => {
  const { addProject, addView, ask, projectId, replace, service } = await openProject();
  // With nothing but `Date` replaced, real timers keep running for whatever waits on them.
  vi.useFakeTimers({ toFake: ["Date"], now: 1_000 });
  onTestFinished(() => void vi.useRealTimers());
  const archived = await addProject("Old");
  const hedges = await addView("Hedges");
  await addView("Empty");
  const write = async (now: number, texts: readonly string[], viewId?: string) => {
    vi.setSystemTime(now);
    await replace(texts, viewId);
  };
  // The first paragraph is blank, so "Water it" is expected as the text of the document.
  await write(2_000, [" ", "Water it", "Plant it"]);
  await write(3_000, ["Cut them"], hedges.id);
  // Written at 3,000 like Hedges, this would be among the latest if its project weren't archived.
  await service.createDocumentBlock(VAULT, archived, { content: "Done" });
  await service.archiveProject(VAULT, archived);

  const list = async () =>
    (await ask(ProjectIpcChannel.LIST_LATEST_DOCUMENTS, {})) as { documents: LatestDocument[] };
  const latest = async () => (await list()).documents.map(({ documentName, text }) => [documentName, text]);
  expect(await latest()).toEqual([
    ["Hedges", "Cut them"],
    ["Document", "Water it"],
  ]);
  // The later save moves the document to the front, ahead of Hedges.
  await write(4_000, ["Plant it"]);
  expect(await latest()).toEqual([
    ["Document", "Plant it"],
    ["Hedges", "Cut them"],
  ]);
  expect((await list()).documents[0]).toMatchObject({ projectId, projectName: "Garden", editedTime: 4_000 });
});
