/*
 * Describes the phones, emails and addresses of a card with their labels, and builds from them the
 * input for the detail blocks of a contact. The entity properties and the detail blocks both start
 * from describeChannels, so a change there shows in both.
 */
import type { ContactDetailInput } from "../../../shared/build-contact-detail-blocks.ts";
import type { VcfAddress, VcfChannelValue, VcfContact } from "../parser/vcf-records.ts";
import { describeExtensions } from "./describe-extensions.ts";
import { formatAddress } from "./format-address.ts";
import { labellerOf } from "./labeller-of.ts";

/** What a card tells of how its owner can be reached, as entities of all sources say it. */
export function describeChannels(contact: VcfContact) {
  // Made once for the card, since it gathers the card's own labels before it can answer for a
  // single channel.
  const labelOf = labellerOf(contact);
  const describe = (channel: VcfAddress | VcfChannelValue, index: number) => {
    const label = labelOf(channel);
    // Without a label the key is left out, which lets the default "other" apply further down. The
    // first entry is primary even if it has no pref, and so is any other with a pref of 1.
    return { ...(label && { label }), is_primary: index === 0 || channel.pref === 1 };
  };
  return {
    phones: contact.phones.map((phone, index) => ({
      number: withoutScheme(phone),
      ...describe(phone, index),
    })),
    emails: contact.emails.map((email, index) => ({
      email: withoutScheme(email),
      ...describe(email, index),
    })),
    addresses: contact.addresses.map((address, index) => ({
      formatted: formatAddress(address),
      street: address.street,
      locality: address.locality,
      region: address.region,
      postal_code: address.postalCode,
      country: address.country,
      ...describe(address, index),
    })),
  };
}

export function buildContactDetailInput(
  contact: VcfContact,
  parent: Pick<ContactDetailInput, "parentSourceUid" | "parentCtime" | "parentMtime">,
): ContactDetailInput {
  const { phones, emails, addresses } = describeChannels(contact);
  const { nicknames, phoneticName, profiles, relatedPeople, dates } = describeExtensions(contact);
  // The first organization, title and role are taken together as one job. If the card has none of
  // them, organization is an empty object.
  const name = contact.organizations[0];
  const title = contact.titles[0];
  const role = contact.roles[0];
  // Locality and region are renamed to city and state here. Messenger addresses come before the
  // profiles, from which findProfiles has already removed those that repeat them. Several notes
  // become one text, a line break between each.
  return {
    ...parent,
    organization: { ...(name && { name }), ...(title && { title }), ...(role && { role }) },
    emails: emails.map(({ email: value, label = "other", is_primary }) => ({ value, label, is_primary })),
    phones: phones.map(({ number: value, label = "other", is_primary }) => ({ value, label, is_primary })),
    addresses: addresses.map(
      ({ formatted, label = "other", street, locality, region, postal_code, country }) => ({
        formatted,
        label,
        structured: { street, city: locality, state: region, postal_code, country },
      }),
    ),
    urls: contact.urls.map(({ value }) => ({ value })),
    socials: [...contact.impps.map(({ value }) => ({ platform: "impp", username: value })), ...profiles],
    ...(contact.birthday && { birthday: contact.birthday }),
    ...(contact.notes.length > 0 && { notes: contact.notes.join("\n") }),
    groups: contact.groups,
    relatedPeople,
    nicknames,
    ...(phoneticName && { phoneticName }),
    dates,
  };
}

/** Version 4.0 may write numbers and addresses as links. */
function withoutScheme({ value }: VcfChannelValue): string {
  // Only a scheme at the very start goes, in whichever case: "TEL:+123" becomes "+123".
  return value.replace(/^(?:tel|mailto):/i, "");
}
