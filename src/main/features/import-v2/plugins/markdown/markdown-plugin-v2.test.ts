import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { PluginInput } from "../../framework/plugin-context.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { MarkdownPluginV2 } from "./markdown-plugin-v2.ts";

async function importFolder(files: Readonly<Record<string, unknown>>, links: Record<string, string> = {}) {
  const outside = tempFolder();
  const folder = join(outside, "notes");
  writeFiles(outside, { "secret.md": "secret", ...files });
  writeFiles(folder, files);
  for (const [name, target] of Object.entries(links)) symlinkSync(join(outside, target), join(folder, name));
  const told = await createPluginContext(outside);
  return { ...told, folder, ...(await runPlugin(new MarkdownPluginV2(), folder, told.context)) };
}

it("tells of a note what its properties and its text say", async () => {
  const text =
    "---\ntitle: Costs\ndate: 2024-02-01T10:00\ntags: [work]\n---\n# Plan *A*\n\n```js\nrun()\n```\n\n![x](a.png) [site](https://example.org)";
  const { find, result } = await importFolder({
    "work/Plan.md": text,
    "Plan.md": "---\ncreated: 2023-05-06\n---",
    "b.md": "",
    ".hidden/c.md": "c",
    "node_modules/x/README.md": "x",
  });
  expect(find("work/Plan.md")).toMatchObject({
    content: "work/Plan",
    ctime: Date.UTC(2024, 1, 1, 10),
    metadata: {
      entity: {
        type: "Document",
        subtype: "markdown-file",
        properties: { title: "Costs", tags: ["work"], created_at: "2024-02-01T10:00", word_count: 8 },
      },
      component_entities: [
        { component_id: "comp_code_000", entity_properties: { language: "js" }, position_in_content: 12 },
        { component_id: "comp_image_000", entity_properties: { url: "a.png", alt_text: "x" } },
        { component_id: "comp_link_000", entity_properties: { url: "https://example.org", title: "site" } },
      ],
      processed_data: { headingCount: 1, codeBlockCount: 1, linkCount: 1, imageCount: 1 },
    },
  });
  expect(find("Plan.md")).toMatchObject({ content: "Plan", ctime: Date.UTC(2023, 4, 6) });
  // Without a date in the note there is none: that of the import would change it each time.
  expect(find("b.md")).toMatchObject({ ctime: 0 });
  expect(find("b.md")!.metadata.entity.properties).not.toHaveProperty("created_at");
  expect(result.metadata).toMatchObject({
    filesProcessed: 3,
    duplicatesFound: 1,
    sourceType: "directory",
    sourceAnalysis: { totalFiles: 3, frontmatter: { filesWithFrontmatter: 2 } },
  });
});

it("finds the notes and files that a note refers to as the programs do that write them", async () => {
  const links = {
    "[[kyoto#Temples|the city]]": "places/Kyoto.md",
    "[[a/Same]]": "x/a/Same.md",
    "[x](../places/Kyoto.md#a)": "places/Kyoto.md",
    "[x](<../Über uns.md>)": "Über uns.md",
    "[x](Plan%20%231.md)": "days/Plan #1.md",
    "[[nobody wrote it]]": undefined,
  };
  const { find, blocks, warnings, result } = await importFolder({
    "places/Kyoto.md": "",
    "a/b/Same.md": "",
    "x/a/Same.md": "",
    // As a Mac writes it.
    "U\u0308ber uns.md": "",
    "days/Plan #1.md": "",
    "days/today.md": `${Object.keys(links).join("\n\n")}\n\n\`[[code]]\`\n\n![[sea view.png|300]] ![[lost.png]] [offer](offer.pdf)`,
    "media/sea view.png": "\x89PNG\r\n\x1a\n",
    "days/offer.pdf": "%PDF-1.4",
  });
  const parts = blocks.filter(({ container }) => container === "days/today.md");
  const targets = parts.map(({ metadata }) => metadata.component_entities?.[0].entity_properties.target_uid);
  expect(targets.slice(0, 6)).toEqual(Object.values(links));
  expect(parts[6]!.metadata).not.toHaveProperty("component_entities");
  expect(parts[7]!.metadata.component_entities).toMatchObject([
    { entity_type: "Reference", entity_properties: { asset_uri: "lost.png" } },
    { relationship: "embedded", entity_properties: { asset_uri: "sea view.png", mime_type: "image/png" } },
    { source: "metadata", entity_properties: { filename: "offer.pdf" } },
  ]);
  expect(result.resources?.count).toBe(2);
  expect(warnings.at(-1)).toMatchObject({ code: "MARKDOWN_FILES_MISSING", details: { links: ["lost.png"] } });
  expect(find("Über uns.md")).toBeDefined();
});

it("follows no link out of the folder, and leaves out only what can't be read", async () => {
  const { unread, warnings, blocks } = await importFolder(
    { "a.md": "---\nself: &self [*self]\n---\ntext" },
    { "out.md": "secret.md", "gone.md": "gone.md", "circle.md": "notes/circle.md" },
  );
  expect(blocks.filter(({ container }) => container === null)).toHaveLength(1);
  expect(unread).toEqual([{ uid: "circle.md" }, { uid: "gone.md" }, { uid: "out.md" }]);
  expect(warnings).toHaveLength(3);
});

it("takes in a text of any length and encoding", async () => {
  const line = "again and ".repeat(1000).trim();
  const { blocks, find } = await importFolder({
    "log.md": `# Log\n\n${`${line}\n\n`.repeat(450)}`,
    "utf-16.md": Buffer.from("\uFEFFGrüße", "utf16le"),
    "old.md": Buffer.from("Köln", "latin1"),
    "footnote.md": "Rye[^1]\n\n[^1]: A kind of grass",
  });
  expect(blocks.filter(({ content }) => content === line)).toHaveLength(450);
  const { processed_data, entity } = find("log.md")!.metadata;
  expect(processed_data).toMatchObject({ wordCount: 900_002, headingCount: 1 });
  expect(entity.properties.file_size).toBe(processed_data.fileSize);
  const texts = blocks.map(({ content }) => content);
  expect(texts).toEqual(expect.arrayContaining(["Grüße", "Köln", "[^1]: A kind of grass"]));
});

it("names chosen notes by what the archive calls them, and tells their titles apart by their folders", async () => {
  const folder = tempFolder();
  writeFiles(folder, { "a/plan.md": "A", "b/plan.md": "B", "c.png": "" });
  const { context } = await createPluginContext(folder);
  const files = ["a/plan.md", "b/plan.md", "c.png"].map((name) => ({
    path: join(folder, name),
    name: name.replace(/^.*\//, ""),
    size: 1,
  }));
  const plugin = new MarkdownPluginV2();
  const input = { importInput: { source: { type: "files", files } } } as unknown as PluginInput;
  const { sourceArchive } = await plugin.execute(input, context);
  const roots = context.tempDb.all<{ source_uid: string; content: string }>(
    "SELECT source_uid, content FROM new_state WHERE container IS NULL ORDER BY id",
  );
  expect(roots.map(({ content }) => content)).toEqual(["plan (a)", "plan (b)"]);
  expect(sourceArchive).toMatchObject({ files: roots.map(({ source_uid: name }) => ({ name })) });
  writeFileSync(join(folder, "empty.txt"), "");
  await expect(
    plugin.execute(
      { importInput: { source: { type: "files", files: [files[2]!] } } } as unknown as PluginInput,
      context,
    ),
  ).rejects.toThrow("No markdown files found to process");
});
