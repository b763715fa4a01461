/*
 * Reads what programs put into properties of their own: nicknames, phonetic names, messenger
 * profiles, related people and dates. The unknown properties of the card pass through one finder
 * for each kind, and those written the Android way are first split by readOwnOfAndroid. As several
 * programs may have written the same fact, the finders of profiles, people and dates drop
 * repetitions at their end. The patterns know names only in upper case, as nameCanonical must give
 * them.
 */
import { buildFullName } from "../../../shared/address-book/contact-names.ts";
import type {
  ContactDate,
  RelatedPerson,
  SocialProfile,
} from "../../../shared/build-contact-detail-blocks.ts";
import { getFirstParamValue, getTypeValues } from "../parser/parse-content-line.ts";
import type { VcfChannelValue, VcfContact, VcfUnknownProperty } from "../parser/vcf-records.ts";
import { labellerOf } from "./labeller-of.ts";

/**
 * These go into the pattern as they are, so a name with a character that is special there would
 * have to be escaped.
 */
const MESSENGERS = [
  "AIM",
  "DISCORD",
  "FACEBOOK",
  "GADUGADU",
  "GOOGLE-TALK",
  "GROUPWISE",
  "GTALK",
  "ICQ",
  "INSTAGRAM",
  "JABBER",
  "LINE",
  "LINKEDIN",
  "MASTODON",
  "MATRIX",
  "MSN",
  "QQ",
  "SIGNAL",
  "SIP",
  "SKYPE",
  "TELEGRAM",
  "THREEMA",
  "TWITTER",
  "VIBER",
  "WECHAT",
  "WHATSAPP",
  "YAHOO",
];
/** Also "X-SKYPE-USERNAME". */
const MESSENGER = new RegExp(`^X-(${MESSENGERS.join("|")})(?:-USERNAME)?$`);

/** "X-MS-IMADDRESS" of Outlook and "X-KADDRESSBOOK-X-IMAddress" don't say of which messenger. */
const ANY_MESSENGER = /^X-(?:MS|KADDRESSBOOK-X)-IMADDRESS$/;

/** Also "X-EVOLUTION-SPOUSE" and "X-KADDRESSBOOK-X-ManagersName". */
const RELATION = /^X-(?:EVOLUTION-|MS-|KADDRESSBOOK-X-)?(ASSISTANT|CHILD|MANAGER|SPOUSE)(?:S?NAME)?$/;

const ANNIVERSARY = /^X-(?:EVOLUTION-|KADDRESSBOOK-X-)?ANNIVERSARY$/;

/**
 * The kind, such as "relation", is appended to it for comparison.
 */
const OWN_OF_ANDROID = "vnd.android.cursor.item/";

/** By their numbers. The first stands for a word of the person's own. */
const RELATIONS_OF_ANDROID = [
  "",
  "assistant",
  "brother",
  "child",
  "domestic partner",
  "father",
  "friend",
  "manager",
  "mother",
  "parent",
  "partner",
  "referred by",
  "relative",
  "sister",
  "spouse",
];

/**
 * Kept as text, because it is compared with a part of the split value.
 */
const ANNIVERSARY_OF_ANDROID = "1";
const BIRTHDAY_OF_ANDROID = "3";

/** What cards say in properties of single programs, and of single versions. */
export function describeExtensions(contact: VcfContact) {
  const { nicknames, unknownProperties } = contact;
  // Empty if the card has no such property, and then the key is left out.
  const phoneticName = findPhoneticName(unknownProperties);
  return {
    nicknames: [...nicknames, ...readOwnOfAndroid(unknownProperties, "nickname").map(([name]) => name)],
    ...(phoneticName && { phoneticName }),
    profiles: findProfiles(contact),
    relatedPeople: findRelatedPeople(contact),
    dates: findDates(contact),
  };
}

/**
 * Each part comes from the first property of its name and is undefined if there is none. The order
 * of the list must match that of the variables on the left.
 */
function findPhoneticName(properties: readonly VcfUnknownProperty[]): string {
  const [first, middle, last, organization] = ["FIRST-NAME", "MIDDLE-NAME", "LAST-NAME", "ORG"].map(
    (part) => properties.find(({ nameCanonical }) => nameCanonical === `X-PHONETIC-${part}`)?.valueDecoded,
  );
  return buildFullName([first, middle, last], organization);
}

/**
 * Repetitions among the profiles go first, then those that the card also has as a standard
 * messenger address, which would otherwise be listed twice.
 */
function findProfiles({ unknownProperties, impps }: VcfContact): SocialProfile[] {
  const profiles = unknownProperties.flatMap((property) => readProfile(property) ?? []);
  return withoutRepeated(profiles).filter((profile) => !impps.some((impp) => isSameProfile(impp, profile)));
}

function readProfile({ nameCanonical, params, valueDecoded }: VcfUnknownProperty): SocialProfile | undefined {
  const value = valueDecoded.trim().replace(/^x-apple:/i, "");
  // "X-SKYPE-USERNAME" gives "SKYPE", an address of no certain messenger gives "impp", and
  // everything else an empty text, which leads on to the social profiles.
  const messenger = MESSENGER.exec(nameCanonical)?.[1] ?? (ANY_MESSENGER.test(nameCanonical) ? "impp" : "");
  if (messenger) {
    // Replaces one hyphen, which is enough for the names in the list: "GOOGLE-TALK" becomes
    // "google talk".
    return value ? { platform: messenger.toLowerCase().replace("-", " "), username: value } : undefined;
  }
  if (nameCanonical !== "X-SOCIALPROFILE" && nameCanonical !== "SOCIALPROFILE") return undefined;
  // The first of these parameters that isn't empty.
  const param = (...names: string[]) => names.map((name) => getFirstParamValue(params, name)).find(Boolean);
  const platform = param("SERVICE-TYPE", "X-SERVICE-TYPE") ?? getTypeValues(params)[0] ?? "profile";
  // Without a parameter for the name the value itself serves, even if it is a link. A value that
  // isn't a link makes url false, and spreading false adds nothing.
  const username = param("X-USER", "USERNAME") ?? value;
  const url = /^https?:/i.test(value) && { url: value };
  return username ? { platform: platform.toLowerCase(), username, ...url } : undefined;
}

/** Programs of Apple write the names in some messengers twice. */
function isSameProfile({ value, params }: VcfChannelValue, { platform, username }: SocialProfile): boolean {
  // "skype:ann" is split into "skype" and "ann". Without a scheme the defaults apply, and the
  // whole value is the name.
  const [, scheme = "", name = value] = /^([a-z]+):(.*)$/is.exec(value) ?? [];
  // Either the scheme or the service may name the platform. Both are put in lower case, as the
  // platform of a profile already is.
  const services = [scheme, String(params["X-SERVICE-TYPE"] ?? "")].map((service) => service.toLowerCase());
  return services.includes(platform) && name.toLowerCase() === username.toLowerCase();
}

function findRelatedPeople(contact: VcfContact): RelatedPerson[] {
  const { unknownProperties } = contact;
  const describe = labellerOf(contact);
  const people = unknownProperties.flatMap((property): RelatedPerson[] => {
    const { nameCanonical, params, group, valueDecoded } = property;
    const name = valueDecoded.trim().replace(/^(?:tel|mailto):/i, "");
    const relation = RELATION.exec(nameCanonical)?.[1]?.toLowerCase();
    // The relation is either part of the property's name, as in "X-EVOLUTION-SPOUSE", or told by
    // the type or label of a general property.
    const isRelated = nameCanonical === "RELATED" || nameCanonical === "X-ABRELATEDNAMES";
    // Some cards name another card, whose identifier tells people nothing.
    if (!name || /^urn:/i.test(name) || !(relation || isRelated)) return [];
    return [{ name, label: relation ?? describe({ types: getTypeValues(params), group }) ?? "related" }];
  });
  // Type "14" gives "spouse". Type "0" gives the empty first entry, and an unknown number gives
  // undefined; both fall through to the person's own label, which is why this needs || rather than
  // ??.
  const ofAndroid = readOwnOfAndroid(unknownProperties, "relation").map(([name, type, label]) => ({
    name,
    label: RELATIONS_OF_ANDROID[Number(type)] || label || "related",
  }));
  return withoutRepeated([...people, ...ofAndroid]);
}

/** Besides the birthday. Several programs write a wedding day twice, each in its own way. */
function findDates(contact: VcfContact): ContactDate[] {
  const { anniversary, unknownProperties } = contact;
  const describe = labellerOf(contact);
  const dates = unknownProperties.flatMap(({ nameCanonical, params, group, valueDecoded }): ContactDate[] => {
    const date = valueDecoded.trim();
    if (!date) return [];
    if (ANNIVERSARY.test(nameCanonical)) return [{ date, label: "anniversary" }];
    if (nameCanonical !== "X-ABDATE") return [];
    return [{ date, label: describe({ types: getTypeValues(params), group }) ?? "other" }];
  });
  // Birthdays are left out, as these are the dates besides it.
  const ofAndroid = readOwnOfAndroid(unknownProperties, "contact_event")
    .filter(([, type]) => type !== BIRTHDAY_OF_ANDROID)
    .map(([date, type, label]) => ({
      date,
      label: type === ANNIVERSARY_OF_ANDROID ? "anniversary" : label || "other",
    }));
  // The first of equal dates wins, so the order decides whose spelling is kept: the standard
  // anniversary goes before those of the programs.
  const all = [...(anniversary ? [{ date: anniversary, label: "anniversary" }] : []), ...dates, ...ofAndroid];
  // Compares without time and hyphens: "1999-05-01T00:00:00Z" and "19990501" both give
  // "anniversary 19990501". The date that is returned keeps its own spelling.
  const keyOf = ({ date, label }: ContactDate) => `${label} ${date.replace(/T.*|-/g, "")}`;
  return all.filter((one, index) => all.findIndex((other) => keyOf(other) === keyOf(one)) === index);
}

/** Written as "vnd.android.cursor.item/relation;Ann;14;". */
function readOwnOfAndroid(
  properties: readonly VcfUnknownProperty[],
  kind: "contact_event" | "nickname" | "relation",
) {
  // The example above is split into type, "Ann", "14" and an empty label, and comes out as "Ann",
  // "14" and "". Entries of another kind or without a name are dropped.
  return properties
    .filter(({ nameCanonical }) => nameCanonical === "X-ANDROID-CUSTOM")
    .map(({ valueDecoded }) => valueDecoded.split(";").map((part) => part.trim()))
    .filter(([type, name]) => type === OWN_OF_ANDROID + kind && name)
    .map(([, name = "", type, label]) => [name, type, label] as const);
}

/**
 * Objects are compared by their JSON, so the same fields must be written in the same order to
 * count as equal. The Map keeps the place of the first.
 */
function withoutRepeated<T>(values: readonly T[]): T[] {
  return [...new Map(values.map((value) => [JSON.stringify(value), value])).values()];
}
