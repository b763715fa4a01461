/*
 * Reads the people of a phone's address book with two queries and joins them in memory. Persons
 * come first, in the order of their ROWID; phones and e-mails share one table and are told apart
 * by a property number only when a person is put together. Columns that are null become undefined,
 * while `original` keeps the row as the query gave it.
 */
import { fetchDataStrict } from "../../../../libs/fetch-data-strict.ts";
import type { AppleContact } from "./apple-contact.ts";
import { abPersonTimestampToDate } from "./apple-times.ts";
import { buildFullName, normalizeAppleLabel } from "./contact-names.ts";

/**
 * Entries with another property number are fetched as well, but neither list takes them.
 */
const PROPERTY_PHONE = 3;
const PROPERTY_EMAIL = 4;

interface PersonRow {
  readonly ROWID: number;
  readonly First: string | null;
  readonly Middle: string | null;
  readonly Last: string | null;
  readonly Organization: string | null;
  readonly Nickname: string | null;
  readonly JobTitle: string | null;
  readonly Department: string | null;
  readonly CreationDate: number | null;
  readonly ModificationDate: number | null;
}

interface MultiValueRow {
  readonly record_id: number;
  readonly property: number;
  readonly value: string;
  readonly label: string | null;
}

const PERSONS = {
  label: "backup contacts",
  query: `
    SELECT ROWID, First, Middle, Last, Organization, Nickname, JobTitle, Department, CreationDate, ModificationDate
    FROM ABPerson ORDER BY ROWID`,
};
/**
 * An entry without a label must still come through, hence the left join: its label is null then.
 * The comparison with '' drops null values, too, as SQL never finds it true for them, so `value`
 * can be a plain string.
 */
const MULTI_VALUES = {
  label: "backup contact multivalues",
  query: `
    SELECT entry.record_id, entry.property, entry.value, name.value AS label
    FROM ABMultiValue AS entry LEFT JOIN ABMultiValueLabel AS name ON name.ROWID = entry.label
    WHERE entry.value <> '' ORDER BY entry.UID`,
};

/** The contacts of a phone's address book, as its backups hold it. */
export function readBackupContacts(dbPath: string): AppleContact[] {
  const persons = fetchDataStrict<PersonRow>(PERSONS, dbPath);
  if (persons.length === 0) return [];
  // Grouping keeps the order of the query, so a person's phones and e-mails stay in the order of
  // their UID.
  const values = Map.groupBy(
    fetchDataStrict<MultiValueRow>(MULTI_VALUES, dbPath),
    ({ record_id }) => record_id,
  );
  return persons.map((row) => {
    const own = values.get(row.ROWID) ?? [];
    return {
      sourceId: String(row.ROWID),
      firstName: row.First ?? undefined,
      lastName: row.Last ?? undefined,
      fullName: buildFullName([row.First, row.Middle, row.Last], row.Organization),
      nickname: row.Nickname ?? undefined,
      organization: row.Organization ?? undefined,
      jobTitle: row.JobTitle ?? undefined,
      department: row.Department ?? undefined,
      phones: own
        .filter(({ property }) => property === PROPERTY_PHONE)
        .map(({ value, label }) => ({ number: value, label: normalizeAppleLabel(label) })),
      emails: own
        .filter(({ property }) => property === PROPERTY_EMAIL)
        .map(({ value, label }) => ({ address: value.toLowerCase(), label: normalizeAppleLabel(label) })),
      createdAt: abPersonTimestampToDate(row.CreationDate),
      modifiedAt: abPersonTimestampToDate(row.ModificationDate),
      original: { ...row },
    };
  });
}
