/*
 * Imports folders of Markdown notes and checks in the window that links, footnotes, callouts and
 * pictures work as they were written. The first test uses the Markdown import, the second the one
 * for files and folders, where notes lie among other files. Long runs of filler stand before the
 * headings that links point to, so that following a link has to bring the place into sight and not
 * just open the note.
 */
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * Holds many kinds of Markdown at once. The definitions of the footnote, the link and the picture
 * come only at the very end, far from their use. The heading "The *costs*" is linked to as
 * the-costs, without its asterisks. Kyoto.md has no heading "gone", yet that link still has to
 * open the note.
 */
const HOME = `Rye[^1] is [grown][farm] here. It [costs](#the-costs) little, unlike the [[Kyoto#Temples|temples]].

> [!tip]- Pack for [[Kyoto]]
> - a [map](Kyoto.md#gone)
> - **socks**
>
> ![Map][pic]
>
> \`\`\`sh
> # install
> \`\`\`

<p align="center">
  <img src="sea.png" alt="The sea">
</p>

${"One more day.\n\n".repeat(60)}
## The *costs*

Twelve a day.

[^1]: A kind of grass

[farm]: https://example.org/farm
[pic]: sea.png
`;

itForAda(
  "Notes look as in the program that they were written with, and each link leads on",
  async ({ ada }) => {
    const folder = join(tempFolder(), "Travel");
    const kyoto = `Kyoto is old.\n\n${"One more street.\n\n".repeat(60)}\n## Temples\n\nThere are many.`;
    writeFiles(folder, { "Home.md": HOME, "Kyoto.md": kyoto, "sea.png": PIXEL });
    await beginImport(ada, "markdown");
    await ada.find("heading", "Import from Markdown");
    await ada.drop(folder);
    await ada.click("button", "Import");
    await ada.read("Added 2");

    await ada.press("Control+3");
    await ada.click("treeitem", /^Home/);
    await ada.find("link", "grown");
    await ada.find("button", "Show sea.png large");
    // Goes back to the top before each click, because the target might otherwise be in sight
    // already and the check would show nothing.
    const followFromTop = async (link: string, text: string) => {
      await ada.press("Control+Home");
      await ada.click("button", link);
      await ada.see(text);
    };
    await followFromTop("costs", "Twelve a day.");
    // The same link a second time: it has to lead down again after the user has scrolled back up.
    await followFromTop("costs", "Twelve a day.");
    await followFromTop("1", "A kind of grass");
    await followFromTop("temples", "There are many.");

    // The link to the temples has led to the other note, so Home has to be opened again.
    await ada.click("treeitem", /^Home/);
    await ada.press("Control+Home");
    // The minus in "[!tip]-" makes the callout start folded, so its contents can be read only
    // after this click.
    await ada.click("DisclosureTriangle", "Pack for Kyoto");
    await ada.read("# install");
    await ada.click("button", "map");
    await ada.find("heading", "Kyoto");
  },
);

itForAda("Notes among other files lead on, too, and show their pictures where these lie", async ({ ada }) => {
  const folder = join(tempFolder(), "Garden");
  // Three ways to name a file: by its path, as in grain/Oats.md, by its name beside the note, as
  // in bill.txt, and by its bare name, as in Rye and field.png, which lie in subfolders and have
  // to be found there.
  writeFiles(folder, {
    "Sowing.md":
      "Sow [[Rye#Harvest|the rye]] or [oats](grain/Oats.md), see [the bill](bill.txt).\n\n![The ear](pictures/ear.png)\n\n![[field.png]]",
    "grain/Rye.md": `Rye is hardy.\n\n${"One more day.\n\n".repeat(60)}\n## Harvest\n\nIn July.`,
    "grain/Oats.md": "Oats like rain.",
    "bill.txt": "Twelve for seeds",
    "pictures/ear.png": PIXEL,
    "pictures/field.png": PIXEL,
  });
  await beginImport(ada, "filesystem");
  await ada.find("heading", "Import from Files and folders");
  await ada.drop(folder);
  await ada.click("button", "Import");
  // The three notes, the bill and the two pictures.
  await ada.read("Added 6 files");

  await ada.click("link", /^Garden/);
  // Selects Sowing before each click, since every link leads away from it to another file.
  const follow = async (link: string, text: string) => {
    await ada.click("treeitem", /^Sowing/);
    await ada.click("button", link);
    await ada.see(text);
  };
  await ada.click("treeitem", /^Sowing/);
  await ada.find("button", "Show ear.png large");
  await ada.find("button", "Show field.png large");
  await follow("oats", "Oats like rain.");
  await follow("the bill", "Twelve for seeds");
  await follow("the rye", "In July.");
});
