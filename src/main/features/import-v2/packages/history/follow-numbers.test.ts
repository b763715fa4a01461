import { renameSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { BlockHistory, noteBlocks } from "./testing/block-history.ts";

OTelLoggerFactory.setLogLevel("error");

const [first, second, third] = noteBlocks(3);

async function createHistory() {
  const history = await BlockHistory.create();
  const numbers = () =>
    Object.fromEntries(
      history.vault.client.db
        .all<{ uid: string; id: number }>("SELECT source_uid AS uid, _id AS id FROM block ORDER BY _id")
        .map(({ uid, id }) => [uid, id]),
    );
  return { history, numbers };
}

it("gives blocks their old numbers when their source goes back, and forth again", async () => {
  const { history, numbers } = await createHistory();
  await history.import([first!, second!, third!]);
  const before = numbers();
  await history.import([first!]);
  // What an update brings again is numbered anew.
  await history.import([first!, second!]);
  const after = numbers();
  expect(after["note-1"]).toBeGreaterThan(before["note-2"]!);
  await history.rewind(1);
  expect(numbers()).toEqual({ ...before, "note-1": after["note-1"] });
  await history.rewind(2);
  await history.rewind(1);
  expect(numbers()).toEqual(before);
  await history.rewind(2);
  await history.rewind(3);
  expect(numbers()).toEqual(after);
});

it("gives nobody the number of another block once the database was put back from a copy", async () => {
  const { history, numbers } = await createHistory();
  const { client, folder } = history.vault;
  await history.import([first!]);
  client.db.run("VACUUM INTO ?", join(folder, "copy.db"));
  await history.import([first!, second!]);
  const lostNumber = numbers()["note-1"];
  await history.import([first!]);

  await client.close();
  renameSync(join(folder, "copy.db"), join(folder, "vault.db"));
  await client.connect();
  await history.import([first!, third!]);
  expect(numbers()["note-2"]).toBe(lostNumber);
  await history.import([first!]);
  await history.rewind(2);
  expect(numbers()["note-1"]).toBeGreaterThan(lostNumber!);
  await history.rewind(4);
  expect(numbers()["note-2"]).toBe(lostNumber);
});
