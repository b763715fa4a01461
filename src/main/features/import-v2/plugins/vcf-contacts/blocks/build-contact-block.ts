/*
 * Turns one parsed contact into one contact block. The caller decides where the block stands and
 * under which identifier; the card supplies the text, the times and the entity properties, and the
 * photo extraction supplies the resources and outside links. The metadata holds the contact three
 * times: as entity properties with labelled channels, as its source with long values bounded, and
 * as the parsed fields. The helpers only read the contact, so their order doesn't matter.
 */
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../shared/vocabulary/shapes.ts";
import type { VcfContact } from "../parser/vcf-records.ts";
import type { VcfPhotoExtraction } from "../photo-extractor.ts";
import type { VcfSourceFile } from "../source/vcf-source.ts";
import { describeChannels } from "./contact-details.ts";
import { describeExtensions } from "./describe-extensions.ts";
import {
  sanitizeDiagnostics,
  sanitizeMedia,
  sanitizeRawLine,
  sanitizeUnknownProperties,
} from "./metadata-bounds.ts";
import { parseDateValue } from "./parse-date-value.ts";

/**
 * What the card can't tell of itself: the caller must settle identifier, container and position
 * before the block is built, and they are passed on unchanged.
 */
export interface ContactPlace {
  readonly sourceUid: string;
  readonly container: string;
  /** Among the contacts of all files. */
  readonly sequence: number;
  readonly file: VcfSourceFile;
  /** The fingerprints of other cards of the contact, which don't count. */
  readonly olderCards?: readonly string[] | undefined;
}

export function buildContactBlock(
  contact: VcfContact,
  photos: VcfPhotoExtraction,
  { sourceUid, container, sequence, file, olderCards }: ContactPlace,
): PluginBlockOutput {
  // The revision is the only time used for the block itself, as both ctime and mtime. A revision
  // that is absent or can't be read gets here as undefined.
  const time = sourceTimeOrEpoch(parseDateValue(contact.revision));
  // Only values that give a full date stay. A birthday of "19850412" becomes an entry, while
  // "--0412" gives undefined and is dropped here, though its text remains among the properties. If
  // nothing stays, the block has no additional_dates at all.
  const dates = Object.entries({
    birthday: parseDateValue(contact.birthday),
    anniversary: parseDateValue(contact.anniversary),
    revision: parseDateValue(contact.revision),
  }).filter((entry): entry is [string, Date] => entry[1] !== undefined);
  // The flags count different things: hasImage looks at the photos of the card, hasAttachments at
  // the resources made of them, so the first can be true without the second. One messenger address
  // is enough for hasLink, as 0 + 1 + 0 > 0. An empty olderCards list is still written; only
  // undefined leaves it out.
  return {
    source_uid: sourceUid,
    content: contact.displayName,
    ctime: time,
    mtime: time,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    container,
    sequence,
    ...(dates.length > 0 && { additional_dates: Object.fromEntries(dates) }),
    metadata: {
      entity: {
        type: EntityType.Contact,
        subtype: "vcard",
        properties: describeContact(contact, photos, file),
      },
      shape: ListShapes.item.contact(["vcard"]),
      propertyFlags: {
        ...DEFAULT_PROPERTY_FLAGS,
        hasImage: contact.photos.length > 0,
        hasAttachments: photos.resourceUris.length > 0,
        hasLink: contact.urls.length + contact.impps.length + photos.externalPhotoUris.length > 0,
      },
      ...(photos.componentEntities.length > 0 && { component_entities: photos.componentEntities }),
      original: keepSource(contact, file),
      normalized: keepParsed(contact, photos),
      processed_data: {
        blockType: "vcf_contact",
        datasource: "vcf",
        recordIndex: contact.recordIndex,
        fingerprint: contact.fingerprint,
        ...(olderCards && { olderCards }),
        versionDeclared: contact.versionDeclared,
        versionInferred: contact.versionInferred,
        resourceUris: photos.resourceUris,
        photoUris: photos.externalPhotoUris,
        sourceFileName: file.fileName,
      },
    },
  };
}

function describeContact(contact: VcfContact, photos: VcfPhotoExtraction, file: VcfSourceFile) {
  const { structuredName: name, organizations, titles, roles, notes, categories, groups } = contact;
  // These lists have labels, and their numbers and addresses have lost "tel:" and "mailto:". Each
  // has as many entries as that of the contact, so the counts below hold for both.
  const { phones, emails, addresses } = describeChannels(contact);
  const { nicknames, phoneticName } = describeExtensions(contact);
  // The singular fields repeat the first entry of their lists: titles "Engineer" and "Lead" give a
  // job_title of "Engineer", and both stay in titles. Without entries the singular key is left
  // out, but the list is still there, empty. The five parts of the name come together or not at
  // all.
  return {
    platform: "vcf",
    uid: contact.uid,
    display_name: contact.displayName,
    full_name: contact.fullName,
    ...(name && {
      first_name: name.given,
      last_name: name.family,
      additional_name: name.additional,
      name_prefix: name.prefix,
      name_suffix: name.suffix,
    }),
    nicknames,
    ...(phoneticName && { phonetic_name: phoneticName }),
    ...(organizations.length > 0 && { organization: organizations[0] }),
    organizations,
    ...(titles.length > 0 && { job_title: titles[0] }),
    titles,
    roles,
    phones,
    emails,
    addresses,
    urls: contact.urls.map(({ value }) => value),
    impps: contact.impps.map(({ value }) => value),
    notes,
    categories,
    birthday: contact.birthday,
    anniversary: contact.anniversary,
    revision: contact.revision,
    photo_uris: photos.externalPhotoUris,
    groups,
    email_count: emails.length,
    phone_count: phones.length,
    address_count: addresses.length,
    has_photo: contact.photos.length > 0,
    source_file_name: file.fileName,
  };
}

/**
 * The raw side of the card. Unknown properties, diagnostics and lines may hold whole pictures, so
 * each goes through its sanitizer before it gets into the metadata.
 */
function keepSource(contact: VcfContact, { fileName, relativePath }: VcfSourceFile) {
  const { versionDeclared, versionInferred, uid, groups } = contact;
  return {
    versionDeclared,
    versionInferred,
    uid,
    groups,
    unknownProperties: sanitizeUnknownProperties(contact.unknownProperties),
    diagnostics: sanitizeDiagnostics(contact.diagnostics),
    rawUnfoldedLines: contact.rawUnfoldedLines.map(sanitizeRawLine),
    sourceFileName: fileName,
    sourceRelativePath: relativePath,
  };
}

/**
 * The parsed values as they are, not those of describeChannels: a phone written as "tel:+123"
 * keeps its scheme here. Logos and sounds are bounded because they may be embedded, and of the
 * photos only the outside links are listed.
 */
function keepParsed(contact: VcfContact, photos: VcfPhotoExtraction) {
  const { displayName, fullName, structuredName, nicknames, emails, phones, urls, impps } = contact;
  const { addresses, organizations, titles, roles, notes, categories } = contact;
  const { birthday, anniversary, revision, logos, sounds } = contact;
  return {
    displayName,
    fullName,
    structuredName,
    nicknames,
    emails,
    phones,
    urls,
    impps,
    addresses,
    organizations,
    titles,
    roles,
    notes,
    categories,
    birthday,
    anniversary,
    revision,
    photoUris: photos.externalPhotoUris,
    logos: sanitizeMedia(logos),
    sounds: sanitizeMedia(sounds),
  };
}
