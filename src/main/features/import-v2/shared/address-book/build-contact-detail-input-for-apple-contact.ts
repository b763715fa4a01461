/*
 * Reshapes an Apple card and its block into the input for contact detail blocks. The parent's id
 * and times come from the block, everything else from the card.
 */
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { ContactDetailInput } from "../build-contact-detail-blocks.ts";
import type { AppleContact } from "./apple-contact.ts";

/** What `buildContactDetailBlocks` needs to know of a card and of its block. */
export function buildContactDetailInputForAppleContact(
  contact: AppleContact,
  block: Pick<PluginBlockOutput, "source_uid" | "content" | "ctime" | "mtime">,
): ContactDetailInput {
  const { organization, jobTitle, department, nickname } = contact;
  // The organization is an empty object if the card has none of its three fields, since empty
  // texts are left out. The first phone and the first e-mail address on the card count as primary.
  return {
    parentSourceUid: block.source_uid,
    parentCtime: block.ctime,
    parentMtime: block.mtime,
    organization: {
      ...(organization && { name: organization }),
      ...(jobTitle && { title: jobTitle }),
      ...(department && { department }),
    },
    phones: contact.phones.map(({ number, label }, index) => ({
      value: number,
      label,
      is_primary: index === 0,
    })),
    emails: contact.emails.map(({ address, label }, index) => ({
      value: address,
      label,
      is_primary: index === 0,
    })),
    // Some cards have no other name.
    ...(nickname && nickname !== block.content && { nicknames: [nickname] }),
  };
}
