/*
 * Describes the owner of an export and its contacts as contact entities, each with a shape and
 * property flags. Both kinds share describePerson and differ in subtype and shape, and the owner
 * also gets an organization.
 */
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../shared/vocabulary/shapes.ts";
import { fullNameOf, type TelegramContact, type TelegramOwner } from "../export-records.ts";

/**
 * Empty strings fall through like missing ones, so an owner with neither name nor username becomes
 * "User 42".
 */
export const nameOfOwner = (owner: TelegramOwner): string =>
  fullNameOf(owner) || owner.username || `User ${owner.user_id}`;

export const nameOfContact = (contact: TelegramContact): string =>
  fullNameOf(contact) || contact.phone_number || "Contact";

export const extractAccountEntity = (owner: TelegramOwner) => ({
  entity: {
    type: EntityType.Contact,
    subtype: DatasourceSubtypes.Telegram.account,
    properties: { ...describePerson(owner, nameOfOwner(owner)), organization: "Telegram" },
  },
  shape: ListShapes.item.account(["telegram"]),
  propertyFlags: DEFAULT_PROPERTY_FLAGS,
});

export const extractContactEntity = (contact: TelegramContact) => ({
  entity: {
    type: EntityType.Contact,
    subtype: DatasourceSubtypes.Telegram.contact,
    properties: describePerson(contact, nameOfContact(contact)),
  },
  shape: ListShapes.item.contact(["telegram"]),
  propertyFlags: DEFAULT_PROPERTY_FLAGS,
});

/**
 * Nulls from the export become undefined, and a person without a number has no list of phones
 * instead of an empty one.
 */
const describePerson = ({ first_name, last_name, phone_number }: TelegramContact, fullName: string) => ({
  full_name: fullName,
  first_name: first_name ?? undefined,
  last_name: last_name ?? undefined,
  phones: phone_number ? [{ number: phone_number, label: "mobile", is_primary: true }] : undefined,
});
