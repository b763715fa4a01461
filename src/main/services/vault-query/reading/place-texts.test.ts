import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { READS_EVERYTHING } from "../../reading-scope/reading-scope.ts";
import { placeTexts } from "./place-texts.ts";

it("dates what stands in a file of a mail by the mail", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const ctime = new Date(2024, 4, 1, 10, 30).getTime();
  const mail = addRow(vault, "block", { datastore, content: "Plans", ctime, is_entry: 1, is_boundary: 1 });
  const page = addRow(vault, "block", {
    datastore,
    container: mail,
    content: "Page 1",
    ctime: 0,
    is_boundary: 0,
  });
  expect(placeTexts(vault, [page], READS_EVERYTHING).get(page)).toMatchObject({
    title: "Plans",
    date: "2024-05-01 10:30",
  });
});

it("names who said a paragraph of a recording that stands below the line with the name", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const metadata = JSON.stringify({ processed_data: { speakerAbove: "Bob" } });
  const paragraph = addRow(vault, "block", { datastore, content: "The rent is due.", metadata });
  expect(placeTexts(vault, [paragraph], READS_EVERYTHING).get(paragraph)).toMatchObject({ speaker: "Bob" });
});

it("leaves room for other texts beside a series with many changed dates", () => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const recurrences = Array.from({ length: 200 }, (_, day) => ({
    start: new Date(2024, 0, day).toISOString(),
  }));
  const start = recurrences[0]!.start;
  const entity = { type: "Event", properties: { start_datetime: start } };
  const metadata = JSON.stringify({ entity, original: { start, recurrences: { ...recurrences } } });
  const series = addRow(vault, "block", { datastore, content: "Choir", metadata });
  const { appointment } = placeTexts(vault, [series], READS_EVERYTHING).get(series)!;
  expect(appointment).toMatch(/^When: .{900,1100}\[Only a part stands here\.\]$/s);
});
