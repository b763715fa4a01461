/*
 * Checks that senderOf trims an author and reduces a wiki link to its label.
 */
import { expect, it } from "vitest";
import { senderOf } from "./sender-of.ts";

it("An author who has a note is called by its name, without the signs of a link", () => {
  const from = (author: string) => senderOf({ metadata: { entity: { properties: { author } } } });
  expect([from("[[People/Ann|Ann]]"), from(" Bo ")]).toEqual(["Ann", "Bo"]);
});
