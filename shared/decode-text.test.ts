import { expect, it } from "vitest";
import { decodeText } from "./decode-text.ts";

it.each([
  ["UTF-8", Buffer.from("\uFEFFGrüße 京都"), "Grüße 京都"],
  ["UTF-16", Buffer.from("\uFEFFGrüße", "utf16le"), "Grüße"],
  ["what was written before Unicode", Buffer.from("Grüße", "latin1"), "Grüße"],
  ["one damaged character among others", Buffer.from([0x41, 0xff, ...Buffer.from("ü")]), "A\uFFFDü"],
])("reads %s", (_what, bytes, text) => expect(decodeText(bytes)).toBe(text));
