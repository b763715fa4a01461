import { expect, it } from "vitest";
import { parseOtterDocxTranscriptLine } from "./transcript-line.ts";

it.each([
  ["Ann Lee 0:03", { speaker: "Ann Lee", timestamp: "0:03" }],
  [" 王芳  1:02:03 ", { speaker: "王芳", timestamp: "1:02:03" }],
  ["Speaker 1", { speaker: "Speaker 1" }],
  ["1:02:03", { timestamp: "1:02:03" }],
  ["We meet at 10:30 again", { timestamp: "10:30" }],
  ["Tue, Mar 12, 2024 2:00PM • 45:12", { timestamp: "45:12" }],
  ["Until 1:02:03x", { speaker: "Until", timestamp: "1:02" }],
  ["I said so.", {}],
  ["Action items", {}],
  ["Ann, Bob", {}],
  ["Ann\tCake", {}],
  ["", {}],
])("reads who speaks in %j", (text, line) => {
  expect(parseOtterDocxTranscriptLine(text)).toEqual(line);
});
