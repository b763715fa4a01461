import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { importMarkdownDocument } from "./import-markdown-document.ts";
import { StoredPictures } from "./stored-pictures.ts";

async function importDocument(markdown: string, files: Readonly<Record<string, string>> = {}) {
  const outside = tempFolder();
  const sourceFolder = join(outside, "diary");
  writeFiles(outside, { "secret.png": "secret", "diary/days/a.md": markdown });
  writeFiles(sourceFolder, files);
  symlinkSync(join(outside, "secret.png"), join(sourceFolder, "days/innocent.png"));
  const { context, warnings } = await createPluginContext(outside);
  const document = {
    id: "day-1",
    title: "A *good* day",
    markdown,
    folder: join(sourceFolder, "days"),
    sourceFolder,
    metadata: { entity: { type: "Note", properties: { tags: ["sea"] } } },
  };
  const pictures = new StoredPictures();
  const blocks = await importMarkdownDocument(document, pictures, context);
  await importMarkdownDocument({ ...document, id: "day-2" }, pictures, context);
  return { blocks, stored: pictures.files, warnings };
}

it("has the pictures of a text stored, and leaves the text as it was written", async () => {
  const markdown =
    "# Trip\n\n![the sea](../photos/the%20sea.png) and ![](../photos/the%20sea.png)\n\n- ![](map)";
  const files = { "photos/the sea.png": "sea", "days/map": "\x89PNG\r\n\x1a\n" };
  const { blocks, stored, warnings } = await importDocument(markdown, files);
  expect(blocks.map(({ content }) => content)).toEqual([
    "A *good* day",
    "# Trip",
    "![the sea](../photos/the%20sea.png) and ![](../photos/the%20sea.png)",
    "- ![](map)",
  ]);
  expect(blocks[0]).toMatchObject({ source_uid: "day-1", is_entry: true, ctime: new Date(0) });
  expect(blocks[0]!.metadata!.entity).toEqual({
    type: "Note",
    properties: { title: "A *good* day", tags: ["sea"] },
  });
  expect(stored).toMatchObject([
    { originalName: "the sea.png", referencedBy: blocks[2]!.source_uid, resourceType: "image", sizeBytes: 3 },
    { originalName: "map.bin" },
  ]);
  expect(blocks[2]!.metadata!.component_entities).toMatchObject([
    {
      entity_type: "Image",
      source: "content",
      entity_properties: {
        asset_uri: "../photos/the%20sea.png",
        resource_uri: `res://${stored[0]!.sha256}.png`,
      },
    },
  ]);
  expect(warnings).toEqual([]);
  const again = await importDocument(markdown, files);
  expect(again.blocks).toEqual(blocks);
});

it("warns of pictures that are missing or lie outside of the source, and leaves the internet alone", async () => {
  const links = [
    "lost.png",
    "../../secret.png",
    "innocent.png",
    "/etc/hostname",
    "file:///etc/hostname",
    "%00",
  ];
  const remote = ["https://example.org/a.png", "data:image/png;base64,AA", "//example.org/b.png"];
  const { stored, warnings } = await importDocument(
    [...links, ...remote].map((link) => `![](${link})`).join("\n"),
  );
  expect(stored).toEqual([]);
  expect(warnings).toMatchObject(Array(2).fill({ code: "PICTURES_MISSING", details: { links } }));
  expect(warnings[0]!.message).toMatch(
    /^6 pictures of “A \*good\* day” could not be read from what you chose: lost\.png, /,
  );
});
