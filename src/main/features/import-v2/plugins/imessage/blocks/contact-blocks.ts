/*
 * Turns an Apple contact into one block for the contact itself, followed by those of its details.
 * The first has to exist before the others, since their input is made from the contact and its
 * block together.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { AppleContact } from "../../../shared/address-book/apple-contact.ts";
import { buildContactDetailInputForAppleContact } from "../../../shared/address-book/build-contact-detail-input-for-apple-contact.ts";
import { extractAppleContactEntity } from "../../../shared/address-book/extract-apple-contact-entity.ts";
import { buildContactDetailBlocks } from "../../../shared/build-contact-detail-blocks.ts";
import { createBlock } from "./create-block.ts";

/**
 * Keeps contacts apart from chats and messages, whose uids are bare GUIDs. The source id 42 gives
 * "apple-contact-42".
 */
export const CONTACT_UID_START = "apple-contact-";

/** The block of a contact, and those of its numbers and addresses. */
export function buildContactBlocks(contact: AppleContact): PluginBlockOutput[] {
  const block = buildContactBlock(contact);
  return [block, ...buildContactDetailBlocks(buildContactDetailInputForAppleContact(contact, block))];
}

/**
 * Passes no container, so the block stands at the top level. Its times are those of the contact,
 * not of the import.
 */
export function buildContactBlock(contact: AppleContact): PluginBlockOutput {
  const { sourceId, firstName, lastName, fullName, nickname, organization, createdAt, modifiedAt } = contact;
  return createBlock(`${CONTACT_UID_START}${sourceId}`, fullName, {
    ctime: createdAt,
    mtime: modifiedAt,
    is_boundary: true,
    metadata: {
      ...extractAppleContactEntity(contact),
      original: { sourceId, firstName, lastName, fullName, nickname, organization },
      processed_data: { blockType: "contact", datasource: "imessage" },
      display_metadata: { shouldDisplay: true, blockType: "contact" },
    },
  });
}
