import { normalizeAppleLabel } from "../../../shared/address-book/contact-names.ts";
import type { ContactDetailInput } from "../../../shared/build-contact-detail-blocks.ts";
import type { VcfAddress, VcfChannelValue, VcfContact } from "../parser/vcf-records.ts";

type Labelled = Pick<VcfChannelValue, "types" | "pref" | "group">;

/** What a card tells of how its owner can be reached, as entities of all sources say it. */
export function describeChannels(contact: VcfContact) {
  const describe = labellerOf(contact);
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
  const [name, title, role] = [contact.organizations[0], contact.titles[0], contact.roles[0]];
  return {
    ...parent,
    organization: { ...(name && { name }), ...(title && { title }), ...(role && { role }) },
    emails: emails.map(({ email: value, label = "other", is_primary }) => ({ value, label, is_primary })),
    phones: phones.map(({ number: value, label = "other", is_primary }) => ({ value, label, is_primary })),
    addresses: addresses.map(
      ({ formatted, label = "other", street, locality, region, postal_code, country }) => ({
        ...{ formatted, label },
        structured: { street, city: locality, state: region, postal_code, country },
      }),
    ),
    urls: contact.urls.map(({ value }) => ({ value })),
    socials: contact.impps.map(({ value }) => ({ platform: "impp", username: value })),
    ...(contact.birthday && { birthday: contact.birthday }),
    ...(contact.notes.length > 0 && { notes: contact.notes.join("\n") }),
    groups: contact.groups,
  };
}

/** Some programs write a person's own label as a property beside the one that it belongs to. */
function labellerOf({ unknownProperties }: VcfContact) {
  const ownLabels = new Map(
    unknownProperties
      .filter(({ nameCanonical, valueDecoded }) => nameCanonical === "X-ABLABEL" && valueDecoded)
      .map(({ group, valueDecoded }) => [group, normalizeAppleLabel(valueDecoded)]),
  );
  return ({ types, pref, group }: Labelled, index: number) => {
    const [type = group === null ? undefined : ownLabels.get(group), ...others] = types;
    // Whoever calls it would hear a whistle.
    const label = type && others.includes("fax") ? `${type} fax` : type;
    return { ...(label && { label }), is_primary: index === 0 || pref === 1 };
  };
}

function formatAddress(address: VcfAddress): string {
  const { poBox, extended, street, locality, region, postalCode, country } = address;
  const usual = [street, locality, region, postalCode, country].filter(Boolean);
  // Some programs write the whole address into the second field.
  return (usual.length > 0 ? usual : [poBox, extended].filter(Boolean)).join(", ");
}

/** Version 4.0 may write numbers and addresses as links. */
function withoutScheme({ value }: VcfChannelValue): string {
  return value.replace(/^(?:tel|mailto):/i, "");
}
