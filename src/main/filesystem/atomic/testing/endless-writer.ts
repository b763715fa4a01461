// Started by a test as a process of its own, which is killed while it rewrites the files named to it: node
// endless-writer.ts SIZE FILE... Each content is one letter, repeated.
import { writeSync } from "node:fs";
import { AtomicOperations } from "../atomic-operations.ts";

const [size, ...files] = process.argv.slice(2);

async function write(file: string, round: number): Promise<void> {
  const letter = String.fromCharCode(97 + (round % 26));
  await AtomicOperations.atomicWrite(file, letter.repeat(Number(size)));
}

await Promise.all(files.map((file) => write(file, 0)));
writeSync(1, "started");
await Promise.all(
  files.map(async (file) => {
    for (let round = 1; ; round += 1) await write(file, round);
  }),
);
