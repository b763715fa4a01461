// Importers of notes, each beside the bare parts of its work. `npm run bench notes evernote 20000` runs one of them, with
// as many notes.
import { benchEvernote } from "./support/notes/bench-evernote.ts";
import { benchRoam } from "./support/notes/bench-roam.ts";

const IMPORTERS: Readonly<Record<string, (noteCount?: number) => Promise<void>>> = {
  evernote: benchEvernote,
  roam: benchRoam,
};

const [chosen, noteCount] = process.argv.slice(2);
for (const [name, bench] of Object.entries(IMPORTERS)) {
  if (chosen !== undefined && chosen !== name) continue;
  console.log(`${name}:`);
  await bench(noteCount ? Number(noteCount) : undefined);
}
