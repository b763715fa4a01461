import type { VcfContact } from "./parser/vcf-records.ts";

const PROPERTIES = {
  telCount: (contact) => contact.phones.length,
  emailCount: (contact) => contact.emails.length,
  addressCount: (contact) => contact.addresses.length,
  // A contact has one, whatever its card calls it.
  organizationCount: (contact) => Number(contact.organizations.length > 0),
  urlCount: (contact) => contact.urls.length,
  photoCount: (contact) => contact.photos.length,
  birthdayCount: (contact) => Number(contact.birthday !== null),
} satisfies Record<string, (contact: VcfContact) => number>;

/** What the cards hold, by which the quality of an import is judged. */
export function countProperties(contacts: readonly VcfContact[]): Record<string, number> {
  return Object.fromEntries(
    Object.entries(PROPERTIES).map(([name, countIn]) => [
      name,
      contacts.reduce((sum, contact) => sum + countIn(contact), 0),
    ]),
  );
}
