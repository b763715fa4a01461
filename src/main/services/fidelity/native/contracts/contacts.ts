/*
 * Declares two contracts that fill the same contact counters of the vault, one for the address
 * book of Apple Contacts and one for vCard files. They share the rule that counts cards, but read
 * the properties from different paths and differ in what they require. Where the Apple contract
 * marks four properties as unsupported, the vCard one requires addresses and URLs and treats
 * photos and birthdays as optional.
 */
import type { NativeCaveat } from "../../../../../../shared/fidelity/native-evaluation.ts";
import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { sumCountMapAt } from "../source-counts.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

/**
 * Used by both contracts, so a change of these paths affects both.
 */
const CARDS = firstOf("contactsProcessed", "cards.totalCount");

/** What the reader of address books leaves out, so that it can't be counted. */
const NOT_READ = "unsupported";
/**
 * Names the same four details that the Apple contract marks as NOT_READ. If one of them gets
 * imported, its requirement and this message have to change together.
 */
const NOT_IMPORTED: NativeCaveat = {
  code: "APPLE_CONTACTS_DETAILS_NOT_IMPORTED",
  severity: "informational",
  message: "Postal addresses, web addresses, photos and birthdays of Apple Contacts are not imported.",
};

export const APPLE_CONTACTS_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("apple-contacts-archive"),
  summary: "Compares the cards of an address book with the contacts in the vault.",
  sourceInventoryUnavailableCode: "APPLE_CONTACTS_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Apple Contacts evaluator needs source counts for cards and supported contact properties.",
  categories: [
    category("contacts", "Contacts", "cards", CARDS, "contacts"),
    category("phones", "Phone Numbers", "numbers", firstOf("properties.phoneNumbers"), "contactPhones"),
    category("emails", "Email Addresses", "addresses", firstOf("properties.emailAddresses"), "contactEmails"),
    category(
      "addresses",
      "Postal Addresses",
      "postal addresses",
      firstOf("properties.postalAddresses"),
      "contactAddresses",
      NOT_READ,
    ),
    category(
      "organizations",
      "Organizations",
      "organizations and departments",
      firstOf("properties.organizations"),
      "contactOrganizations",
    ),
    category("urls", "URLs", "web addresses", firstOf("properties.urls"), "contactUrls", NOT_READ),
    category("photos", "Photos", "photos", firstOf("properties.photos"), "contactPhotos", NOT_READ),
    category(
      "birthdays",
      "Birthdays",
      "birthdays",
      firstOf("properties.birthdays"),
      "contactBirthdays",
      NOT_READ,
    ),
  ],
  // The list is never empty: NOT_IMPORTED is told for each analysis, whether or not there were
  // read warnings. The two paths are alternatives for one number, not parts of a sum.
  caveats: (analysis) => [
    ...warnOf(
      "APPLE_CONTACTS_SOURCE_WARNINGS",
      "The Apple Contacts importer reported source read warnings.",
      { readWarnings: countsOf(analysis)("readWarnings", "readDiagnosticsCount") },
    ),
    NOT_IMPORTED,
  ],
});

export const VCF_CONTACTS_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("vcf-contacts"),
  summary: "Compares the cards of vCard files with the contacts in the vault.",
  sourceInventoryUnavailableCode: "VCF_CONTACTS_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The VCF evaluator needs source counts for cards and supported contact properties.",
  categories: [
    category("contacts", "Contacts", "VCARD records", CARDS, "contacts"),
    category("phones", "Phone Numbers", "TEL", firstOf("properties.telCount"), "contactPhones"),
    category("emails", "Email Addresses", "EMAIL", firstOf("properties.emailCount"), "contactEmails"),
    category("addresses", "Addresses", "ADR", firstOf("properties.addressCount"), "contactAddresses"),
    category(
      "organizations",
      "Organizations",
      "ORG",
      firstOf("properties.organizationCount"),
      "contactOrganizations",
    ),
    category("urls", "URLs", "URL", firstOf("properties.urlCount"), "contactUrls"),
    category("photos", "Photos", "PHOTO", firstOf("properties.photoCount"), "contactPhotos", "optional"),
    category(
      "birthdays",
      "Birthdays",
      "BDAY",
      firstOf("properties.birthdayCount"),
      "contactBirthdays",
      "optional",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    const diagnostics = count("diagnosticsCount");
    // Adds up the warnings of every code, whatever their names. An analysis without warningCounts
    // has none.
    const warnings = sumCountMapAt(analysis, "warningCounts") ?? 0;
    // Phones keep numbers without a name, which arrive as they are.
    const isSound = diagnostics + warnings === count("warningCounts.VCF_MISSING_FN_FALLBACK_USED");
    // Trust is limited unless missing names explain everything reported. Two such warnings and
    // nothing else give 0 + 2 = 2, which is informational. One more warning of another code gives
    // 3 against 2, and so does a single diagnostic, and either limits the trust. A further
    // harmless code would have to be added to the right side of that comparison.
    return warnOf(
      "VCF_CONTACT_DIAGNOSTICS",
      "The VCF importer reported diagnostics or warning counts.",
      { diagnostics, warnings },
      isSound ? "informational" : "limits_trust",
    );
  },
});
