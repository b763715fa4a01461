import { expect, it } from "vitest";
import { randomFrom, upTo } from "../../../libs/testing/random-from.ts";
import { expectKnownEntries } from "../testing/expect-known-entries.ts";
import { addRow, tempVault } from "../testing/temp-vault.ts";
import { ownTime } from "./own-time.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const ROUNDS = 20;
const WRITES = 60;

it.each(["ON", "OFF"])("stays true whatever is written, with references %s", (setting) => {
  const random = randomFrom(3);
  const refused = new Set<string>();
  for (const _ of upTo(ROUNDS)) {
    const vault = tempVault();
    addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    for (const type of ["startDate", "endDate"]) addRow(vault, "block_date_types", { type });
    vault.raw.pragma(`foreign_keys = ${setting}`);
    const id = () => random([1, 2, 3, 4, 5, 6, 7, 8]);
    const container = () => random(["NULL", id(), id(), id()]);
    const isEntry = () => random([0, 0, 1]);
    const date = () => random([0, DAY_MS, DAY_MS + 1]);
    const isAllDay = () => random(["true", "false"]);
    const writes = [
      () => `INSERT ${random(["", "OR REPLACE", "OR IGNORE"])} INTO block (_id, source_uid, content, sequence, ctime, mtime,
          datastore, container, is_entry, annotations_text, annotations_blocks, annotations_marks, id_path)
        VALUES (${id()}, '', '', 1, 1, 1, 1, ${container()}, ${isEntry()}, '', '', '', '')`,
      () => `UPDATE block SET container = ${container()}, is_entry = ${isEntry()} WHERE _id = ${id()}`,
      () => `UPDATE block SET metadata = '{"entity":{"type":"${random(["Event", "Note"])}","properties":{"is_all_day":${isAllDay()}}}}'
        WHERE _id = ${id()}`,
      () => `UPDATE ${random(["", "OR REPLACE"])} block SET _id = ${id()} WHERE _id = ${id()}`,
      () => `DELETE FROM block WHERE _id IN (${id()}, ${id()})`,
      () => `INSERT OR REPLACE INTO block_dates VALUES (${id()}, ${random([1, 2])}, ${date()})`,
      () => `UPDATE OR REPLACE block_dates SET block = ${id()}, date_value = ${date()} WHERE block = ${id()}`,
      () => `DELETE FROM block_dates WHERE block = ${id()}`,
    ];
    const done: string[] = [];
    for (const _ of upTo(WRITES)) {
      const write = random([writes[0]!, writes[0]!, ...writes])();
      done.push(write);
      try {
        vault.run(write);
      } catch (error) {
        refused.add((error as { code: string }).code);
      }
      expectKnownEntries(vault, done.join(";\n"));
    }
  }
  expect(refused).toContain("SQLITE_CONSTRAINT_PRIMARYKEY");
});

it("tells the time that stands beside a block", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const startDate = addRow(vault, "block_date_types", { type: "startDate" });
  const add = (name: string, ctime: number, container?: number, isEntry = false) =>
    addRow(vault, "block", { source_uid: name, datastore, ctime, container, is_entry: Number(isEntry) });
  const calendar = add("calendar", 0);
  const dentist = add("dentist", 5, calendar, true);
  addRow(vault, "block_dates", { block: dentist, type: startDate, date_value: 9 });
  add("attachment", 6, dentist);
  const mail = add("mail", 7, undefined, true);
  add("paragraph", 0, mail);
  add("answer", 8, mail);
  const times = vault.all(`SELECT source_uid AS name, ${ownTime("block")} AS time FROM block ORDER BY _id`);
  expect(Object.fromEntries(times.map(({ name, time }) => [name, time]))).toEqual({
    calendar: 0,
    dentist: 9,
    attachment: 9,
    mail: 7,
    paragraph: 7,
    answer: 8,
  });
});
