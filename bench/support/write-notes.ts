import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ZipfText } from "./zipf-text.ts";

const NOTES_PER_FOLDER = 200;

/** Writes a folder of Markdown notes, which link to each other. */
export function writeNotes(folder: string, count: number, text: ZipfText): void {
  for (let index = 0; index < count; index += 1) {
    const place = join(folder, `${Math.floor(index / NOTES_PER_FOLDER)}`);
    if (index % NOTES_PER_FOLDER === 0) mkdirSync(place, { recursive: true });
    writeFileSync(join(place, `note ${index}.md`), writeNote(count, text));
  }
}

/** About 2 kB of what people write: properties, paragraphs with links to other notes, a list and a task. */
function writeNote(count: number, text: ZipfText): string {
  const link = () => `[[note ${Math.floor(text.words(3).length ** 3) % count}|${text.words(2)}]]`;
  const paragraph = () =>
    `${text.words(50)} **${text.words(2)}** ${text.words(20)} ${link()} ${text.words(10)}.`;
  return [
    `---\ntags: [${text.words(1)}, ${text.words(1)}]\ndate: 2024-03-0${1 + (text.words(1).length % 9)}\n---`,
    `# ${text.words(4)}`,
    paragraph(),
    paragraph(),
    `## ${text.words(3)}`,
    Array.from({ length: 6 }, () => `- ${text.words(8)}`).join("\n"),
    `- [ ] ${text.words(5)}`,
    `${text.words(30)} [${text.words(2)}](https://example.org/${text.words(1)}).`,
  ].join("\n\n");
}
