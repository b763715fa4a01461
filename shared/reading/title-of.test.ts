/*
 * Checks that the text beside a block gives its title for X alone, and that a mailbox root gets a
 * fixed name.
 */
import { expect, it } from "vitest";
import { titleOf } from "./title-of.ts";

it.each([
  ["x-twitter", "\uFFFCAT&T https://a.example\nMore", "AT&T https://a.example"],
  ["x-twitter", "", "AT&amp;T https://t.co/a"],
  ["mbox", "\uFFFCAT&T", "AT&amp;T https://t.co/a"],
])("calls a text from %s, beside which stands %j, %j", (datasource, text, title) => {
  // The content stays the same throughout, so the empty text shows the fallback to it.
  const block = { content: "AT&amp;T https://t.co/a", metadata: { processed_data: { datasource } } };
  expect(titleOf({ ...block, offsetContent: { text } })).toBe(title);
});

it("calls the parts of a mailbox as people do", () => {
  expect(titleOf({ sourceUid: "pst:root:emails", content: "emails" })).toBe("Mail");
});
