import { expect, it } from "vitest";
import type { PluginBlockOutput } from "./plugin-block-output.ts";
import { toTempDbBlock } from "./to-temp-db-block.ts";

const block: PluginBlockOutput = {
  source_uid: "a",
  content: "",
  ctime: new Date(Number.NaN),
  mtime: new Date(5),
  structure_type: "set",
  is_boundary: true,
  is_entry: false,
  container: null,
  sequence: 3,
};

it("writes dates as milliseconds and puts the version of the metadata first", () => {
  const dates = { sent: new Date(7), read: new Date("never") };
  const metadata = { title: "Letter", version: 3 };
  expect(toTempDbBlock({ ...block, additional_dates: dates, metadata })).toMatchObject({
    id: 0,
    ctime: 0,
    mtime: 5,
    additional_dates: '{"sent":7,"read":0}',
    metadata: '{"version":3,"title":"Letter"}',
  });
  expect(toTempDbBlock(block)).toMatchObject({ additional_dates: "{}", metadata: '{"version":1}' });
});
