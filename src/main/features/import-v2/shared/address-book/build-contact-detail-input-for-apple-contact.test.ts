/*
 * Checks that a nickname goes into the contact details only if the block's content doesn't show it
 * already.
 */
import { expect, it } from "vitest";
import { buildContactDetailInputForAppleContact } from "./build-contact-detail-input-for-apple-contact.ts";

it.each([
  ["beside the name", "Ann Lee", ["Annie"]],
  ["as the name of a card without another", "Annie", undefined],
])("tells a nickname once: %s", (_, content, nicknames) => {
  // The full name is empty in both cases, since the nickname is compared with the block alone.
  const contact = { sourceId: "1", fullName: "", nickname: "Annie", phones: [], emails: [], original: {} };
  const block = { source_uid: "ann", content, ctime: new Date(0), mtime: new Date(0) };
  expect(buildContactDetailInputForAppleContact(contact, block).nicknames).toEqual(nicknames);
});
