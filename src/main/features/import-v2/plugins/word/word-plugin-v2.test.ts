/*
 * Runs the Word plugin on real files in temporary folders and checks the blocks, warnings,
 * resources and errors that come of it. Each test makes a folder and a context, writes its
 * documents with the helpers and then imports them. Expected ids hold a document's encoded name
 * and, after "#", the kind and place of a block, so they change when the structure of a body does.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { PluginInput } from "../../framework/plugin-context.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import {
  dropCap,
  PIXEL,
  paragraph,
  picture,
  relationships,
  run,
  table,
  writeDocx,
} from "./testing/write-docx.ts";
import { WordPluginV2 } from "./word-plugin-v2.ts";

const CORE = `<cp:coreProperties xmlns:dc="dc" xmlns:dcterms="dcterms" xmlns:cp="cp">
  <dc:title>Offer</dc:title><dc:creator>Ann</dc:creator><dcterms:created>2024-03-01T09:30:00Z</dcterms:created>
</cp:coreProperties>`;

it("brings all documents of a folder that can be read, and names the others", async () => {
  const folder = tempFolder();
  const { context, warnings, unread } = await createPluginContext(folder);
  await writeDocx(join(folder, "a.docx"), paragraph("A"));
  // Covers a subfolder and an ending in capitals at once.
  await writeDocx(join(folder, "B/c.DOCX"), paragraph("C"));
  await writeDocx(join(folder, ".hidden.docx"), paragraph("H"));
  for (const name of ["~$a.docx", "notes.txt"]) writeFileSync(join(folder, name), "");
  // The name fits, so the walk takes the file, and it fails only when it is parsed.
  writeFileSync(join(folder, "d ü.docx"), "no document");
  // The link's target doesn't exist, so the file can't be examined and ends up among the unread
  // entries.
  symlinkSync(join(folder, "gone.docx"), join(folder, "link.docx"));
  mkdirSync(join(folder, "loop"));
  // Leads back to the top: a walk that followed it would go round in circles.
  symlinkSync(folder, join(folder, "loop/again"));

  const { blocks, result } = await runPlugin(new WordPluginV2(), folder, context);
  // Blocks without a container are the documents themselves, in the order of the sorted paths.
  expect(blocks.filter(({ container }) => !container).map(({ content }) => content)).toEqual(["a", "B/c"]);
  expect(warnings.map(({ code }) => code)).toEqual(["WORD_ENTRY_UNREADABLE", "WORD_PARSE_ERROR"]);
  expect(warnings[1]!.message).toMatch(/^Failed to parse Word document: d ü\.docx/);
  // The ids lose ".docx" and are then encoded: the space becomes "%20" and "ü" becomes "%C3%BC".
  // They have to match those that an import of the same files would give.
  expect(unread).toEqual([{ uid: "word:link" }, { uid: "word:d%20%C3%BC" }]);
  // Two warnings but one error: the broken link isn't counted among the documents that failed to
  // parse.
  expect(result.metadata).toMatchObject({
    documentsProcessed: 2,
    errorsEncountered: 1,
    sourceAnalysis: { totalDocuments: 2, dataQuality: { parseErrorCount: 1 } },
  });
});

it("tells of a document what a reader, a filter and an update need", async () => {
  const folder = tempFolder();
  const { context } = await createPluginContext(folder);
  // The picture gets its bytes through r1 and its link through r2, both from the relationships
  // below.
  const cell = `<w:tbl><w:tr><w:tc>${paragraph(run("Logo") + picture("r1", "r2"))}</w:tc></w:tr></w:tbl>`;
  const path = await writeDocx(
    join(folder, "offer.docx"),
    dropCap("D") + paragraph("ear Ann") + table(["", ""]) + cell,
    {
      "docProps/core.xml": CORE,
      "word/_rels/document.xml.rels": relationships({
        r1: ["image", "media/logo.gif"],
        r2: ["hyperlink", "https://a.example"],
      }),
      "word/media/logo.gif": PIXEL,
    },
  );
  const { find, blocks, result } = await runPlugin(new WordPluginV2(), path, context);
  // Months count from 0 in `Date.UTC`, so 2 is March. The properties hold no date of a change,
  // hence the 0 for `mtime`.
  expect(find("word:offer")).toMatchObject({
    content: "Offer",
    ctime: Date.UTC(2024, 2, 1, 9, 30),
    mtime: 0,
    sequence: -1,
    metadata: { entity: { properties: { author: "Ann", table_count: 2, media_count: 1 } } },
  });
  // The numbers count the children of the body from 0. The frame with "D" is 0 and has no block of
  // its own, the paragraph after it keeps 1, and the tables are 2 and 3. Containers come before
  // what they hold.
  expect(blocks.map(({ source_uid }) => source_uid.replace("word:offer", ""))).toEqual([
    "",
    "#paragraph:body.1",
    "#table:body.2",
    "#row:body.2.r0",
    "#cell:body.2.r0.c0",
    "#cell:body.2.r0.c1",
    "#table:body.3",
    "#row:body.3.r0",
    "#cell:body.3.r0.c0",
  ]);
  expect(find("word:offer#table:body.2")).toMatchObject({ sequence: 2 });
  const { metadata } = find("word:offer#cell:body.3.r0.c0")!;
  // The link comes before the picture that carries it. The width is read from the image, as the
  // XML gives none.
  expect(metadata.component_entities).toMatchObject([
    { entity_type: "Bookmark", entity_properties: { url: "https://a.example" } },
    { entity_type: "Image", entity_properties: { width: 1 } },
  ]);
  const resources = [];
  for await (const resource of result.resources!.stream()) resources.push(resource.referencedBy);
  // The picture belongs to the cell in which it stands, not to the document as a whole.
  expect(resources).toEqual(["word:offer#cell:body.3.r0.c0"]);
});

it("knows the places in a document to which its links lead, wherever these are", async () => {
  const folder = tempFolder();
  const { context } = await createPluginContext(folder);
  const path = join(folder, "book.docx");
  // All bookmarks share the id 1, so links can find them only by name.
  const bookmark = (name: string) => `<w:bookmarkStart w:id="1" w:name="${name}"/>`;
  const link = (name: string) => `<w:hyperlink w:anchor="${name}">${run(name)}</w:hyperlink>`;
  await writeDocx(
    path,
    [
      paragraph(["end", "price", "next", "gone"].map(link).join("")),
      bookmark("next"),
      paragraph("Next"),
      table([`${bookmark("price")}${run("2")}`]),
      paragraph(`${bookmark("end")}${run("End")}`),
    ].join(""),
  );
  const { find } = await runPlugin(new WordPluginV2(), path, context);
  const links: { entity_properties: object }[] = find("word:book#paragraph:body.0")!.metadata
    .component_entities;
  // The bookmark "next" lies between two paragraphs and takes number 1 itself, so it leads to the
  // block after it, body.2. One inside a table leads to its cell. "gone" has no bookmark and keeps
  // its address without a `target_uid`.
  expect(links.map(({ entity_properties }) => entity_properties)).toEqual([
    { url: "#end", title: "end", target_uid: "word:book#paragraph:body.4" },
    { url: "#price", title: "price", target_uid: "word:book#cell:body.3.r0.c0" },
    { url: "#next", title: "next", target_uid: "word:book#paragraph:body.2" },
    { url: "#gone", title: "gone" },
  ]);
});

it("names the blocks of chosen files by their archive, wherever they lie", async () => {
  const folder = tempFolder();
  const { context } = await createPluginContext(folder);
  // Two files with the same name, which only their folders tell apart.
  const paths = [join(folder, "2023/plan.docx"), join(folder, "2024/plan.docx")];
  for (const path of paths) await writeDocx(path, paragraph("Plan"));
  const importFiles = async (files: readonly { path: string; name: string; size: number }[]) => {
    const plugin = new WordPluginV2();
    await plugin.execute(
      { importInput: { source: { type: "files", files } } } as unknown as PluginInput,
      context,
    );
    const roots = context.tempDb.all<{ uid: string }>(
      "SELECT source_uid AS uid FROM new_state WHERE container IS NULL",
    );
    // Both imports share the context's database, so the rows of the first must go before the
    // second is read.
    context.tempDb.run("DELETE FROM new_state");
    return { plugin, roots: roots.map(({ uid }) => uid) };
  };
  const first = await importFiles(paths.map((path) => ({ path, name: "plan.docx", size: 0 })));
  // If both documents were named by "plan.docx" alone, their ids would clash and the set would
  // hold one.
  expect(new Set(first.roots).size).toBe(2);

  const archive = await first.plugin.getSourceArchive(context);
  const archived = archive?.type === "files" ? archive.files : [];
  // The copies lie in another folder and bear the names from the archive, as a later import from
  // there would find them.
  const copies = archived.map(({ name }) => ({ path: join(folder, "copy", name), name, size: 0 }));
  for (const { path } of copies) await writeDocx(path, paragraph("Plan"));
  // Blocks must keep their ids when the archive is imported instead of the files first chosen; the
  // order counts, too.
  expect((await importFiles(copies)).roots).toEqual(first.roots);
});

it("fails when there is nothing to import, and ends when the disk is full", async () => {
  const folder = tempFolder();
  const { context } = await createPluginContext(folder);
  // A function, so that each call imports the folder as it is at that moment.
  const importing = () => runPlugin(new WordPluginV2(), folder, context);
  await expect(importing()).rejects.toThrow("No .docx files found in directory");
  // The file is a valid package with an empty body: it is found by the walk, and the import fails
  // because no other document is left.
  await writeDocx(join(folder, "a.docx"), "");
  await expect(importing()).rejects.toThrow(
    "No Word documents could be imported. a.docx: DOCX document body has no importable content",
  );
  rmSync(join(folder, "a.docx"));
  await writeDocx(join(folder, "b.docx"), paragraph("B"));
  // A failure to store blocks isn't the fault of one document, so it must end the import with its
  // own message and not pass as a file that can't be parsed.
  context.tempDb.insertNewStateBlocksBatch = () => Promise.reject(new Error("database or disk is full"));
  await expect(importing()).rejects.toThrow("disk is full");
});
