/*
 * Turns an Apple card into the entity, shape and property flags of a block's metadata. It only
 * reshapes what the card holds: names and labels are taken over as they are, and dates become ISO
 * texts.
 */
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import { DatasourceSubtypes } from "../vocabulary/datasource-subtypes.ts";
import { EntityType } from "../vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../vocabulary/property-flags.ts";
import { ListShapes } from "../vocabulary/shapes.ts";
import type { AppleContact } from "./apple-contact.ts";

/** What a card says, in the words that all contacts share. The variant tells where the card was found. */
export function extractAppleContactEntity(
  contact: AppleContact,
  variant: "imessage" | "apple" = "imessage",
): Pick<BlockMetadata, "entity" | "shape" | "propertyFlags"> {
  const { fullName, firstName, lastName, nickname, organization, jobTitle, department } = contact;
  // The card marks no main number, so the first one counts as primary; the e-mail addresses below
  // follow the same rule.
  const phones = contact.phones.map(({ number, label }, index) => ({
    number,
    label,
    is_primary: index === 0,
  }));
  const emails = contact.emails.map(({ address, label }, index) => ({
    email: address,
    label,
    is_primary: index === 0,
  }));
  // The variant goes into the shape alone. Empty lists of phones or e-mail addresses leave no key
  // behind, while a missing name or date stays as a key with the value undefined.
  return {
    entity: {
      type: EntityType.Contact,
      subtype: DatasourceSubtypes.iMessage.contact,
      properties: {
        full_name: fullName,
        first_name: firstName,
        last_name: lastName,
        nickname,
        organization,
        job_title: jobTitle,
        department,
        ...(phones.length > 0 && { phones }),
        ...(emails.length > 0 && { emails }),
        created_at: contact.createdAt?.toISOString(),
        updated_at: contact.modifiedAt?.toISOString(),
      },
    },
    shape: ListShapes.item.contact([variant]),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}
