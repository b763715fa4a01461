import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { AppleContact } from "../../../shared/address-book/apple-contact.ts";
import { buildContactLookup } from "../../../shared/address-book/contact-lookup.ts";
import { CONTACT_UID_START } from "../blocks/contact-blocks.ts";
import { recallContacts } from "./recall-contacts.ts";

/**
 * People who stand only in the address book of the phone aren't gone because that of the Mac lacks them, and the other way
 * round. Answers who they are.
 */
export function keepOtherAddressBook(
  read: readonly AppleContact[],
  isPhone: boolean,
  context: PluginContext,
): readonly AppleContact[] {
  const others = recallContacts(context).filter((card) => isOfPhone(card) !== isPhone);
  if (others.length === 0) return [];
  const isRead = recognise(read);
  const kept = others.filter((card) => !isRead(card));
  // They would be told at each update.
  for (const { sourceId } of kept) {
    context.reportUnread({ uid: `${CONTACT_UID_START}${sourceId}`, isUnchanged: true });
  }
  return kept;
}

/** Phones count their cards, Macs give them long names. */
const isOfPhone = ({ sourceId }: AppleContact): boolean => /^\d+$/.test(sourceId);

/** Whoever has the same name and shares a number or an address is the same person. */
function recognise(contacts: readonly AppleContact[]): (card: AppleContact) => boolean {
  const lookup = buildContactLookup(contacts);
  const names = new Set(contacts.map(nameOf));
  return (card) => {
    const name = nameOf(card);
    const handles = [...buildContactLookup([card]).keys()];
    if (handles.length === 0) return names.has(name);
    return handles.some((handle) => lookup.get(handle)?.some((contact) => nameOf(contact) === name));
  };
}

/** Only phones tell middle names. */
const nameOf = ({ firstName, lastName, fullName, nickname }: AppleContact): string =>
  ([firstName, lastName].filter(Boolean).join(" ") || fullName || nickname || "").normalize().toLowerCase();
