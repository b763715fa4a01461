/** The columns that `ZICCLOUDSYNCINGOBJECT` has, in which Notes keeps nearly everything. They differ by its version. */
export type NoteStoreColumns = ReadonlySet<string>;

const FOLDER_COLUMNS = [
  "Z_PK",
  "ZIDENTIFIER",
  "ZNAME",
  "ZTITLE2",
  "ZPARENT",
  "ZACCOUNT",
  "ZSMARTFOLDERQUERYJSON",
  "ZFOLDERTYPE",
  "ZISHIDDENNOTECONTAINER",
  "ZFOLDERMODIFICATIONDATE",
  "ZSORTORDER",
  "ZMARKEDFORDELETION",
];
const NOTE_COLUMNS = [
  "Z_PK",
  "ZIDENTIFIER",
  "ZTITLE1",
  "ZSNIPPET",
  "ZCREATIONDATE3",
  "ZMODIFICATIONDATE1",
  "ZLASTOPENEDDATE",
  "ZFOLDER",
  "ZNOTEDATA",
  "ZISPINNED",
  "ZISPASSWORDPROTECTED",
  "ZMARKEDFORDELETION",
  "ZNEEDSINITIALFETCHFROMCLOUD",
  "ZHASCHECKLIST",
  "ZHASCHECKLISTINPROGRESS",
  "ZISSYSTEMPAPER",
  "ZWIDGETSNIPPET",
  "ZHASEMPHASIS",
  "ZACCOUNT",
];
const ATTACHMENT_COLUMNS = [
  "Z_PK",
  "ZIDENTIFIER",
  "ZTITLE",
  "ZTYPEUTI",
  "ZNOTE",
  "ZFILENAME",
  "ZSUMMARY",
  "ZMEDIA",
  "ZURLSTRING",
  "ZSIZEHEIGHT",
  "ZSIZEWIDTH",
  "ZDURATION",
  "ZCREATIONDATE",
  "ZMODIFICATIONDATE",
  "ZMERGEABLEDATA",
  "ZMERGEABLEDATA1",
  "ZLINKPRESENTATIONARCHIVEDMETADATA",
  "ZMARKUPMODELDATA",
  "ZADDITIONALINDEXABLETEXT",
  "ZUSERTITLE",
  "ZPARENTATTACHMENT",
];
const INLINE_ATTACHMENT_COLUMNS = [
  "Z_PK",
  "ZIDENTIFIER",
  "ZTYPEUTI1",
  "ZTOKENCONTENTIDENTIFIER",
  "ZPARENTATTACHMENT",
  "ZALTTEXT",
];

/** The sign keeps SQLite from going through all rows of the kind. */
const IS_ENTITY = "+Z_ENT = @entity";

/**
 * The parameter `entity` is the number of the kind of rows. What grows with the notes is asked for note by note, or in
 * pages that begin after a row.
 */
export const SQL_QUERIES = {
  folders: (columns: NoteStoreColumns) =>
    `${select(FOLDER_COLUMNS, columns)} WHERE Z_ENT = @entity ORDER BY Z_PK`,

  accounts: (columns: NoteStoreColumns) =>
    `${select(["Z_PK", "ZIDENTIFIER", "ZNAME"], columns)} WHERE Z_ENT = @entity ORDER BY Z_PK`,

  notes: (columns: NoteStoreColumns, includeDeleted: boolean) => `
    ${select(NOTE_COLUMNS, columns)} WHERE Z_ENT = @entity AND Z_PK > @after ${isKept(columns, includeDeleted)}
    ORDER BY Z_PK LIMIT @limit`,

  /** How many notes each folder has, and when the first and the last of them was written. */
  noteDates: (columns: NoteStoreColumns, includeDeleted: boolean) => `
    SELECT ZFOLDER, COUNT(*) AS count, MIN(${nameOf("ZCREATIONDATE3", columns)}) AS ZCREATIONDATE3,
      MAX(${nameOf("ZMODIFICATIONDATE1", columns)}) AS ZMODIFICATIONDATE1
    FROM ZICCLOUDSYNCINGOBJECT WHERE Z_ENT = @entity ${isKept(columns, includeDeleted)} GROUP BY ZFOLDER`,

  noteData: () => `
    SELECT Z_PK, ZNOTE, ZDATA, ZCRYPTOINITIALIZATIONVECTOR, ZCRYPTOTAG FROM ZICNOTEDATA
    WHERE ZNOTE = @note ORDER BY Z_PK DESC LIMIT 1`,

  /** The pictures of a scanned document may know only the document. */
  attachments: (columns: NoteStoreColumns, includeDeleted: boolean) => `
    ${select(ATTACHMENT_COLUMNS, columns)}
    WHERE ${IS_ENTITY} AND (ZNOTE = @note OR ${nameOf("ZPARENTATTACHMENT", columns)} IN (
      SELECT Z_PK FROM ZICCLOUDSYNCINGOBJECT WHERE ZNOTE = @note
    )) ${isKept(columns, includeDeleted)}
    ORDER BY Z_PK`,

  media: (columns: NoteStoreColumns) =>
    `${select(["Z_PK", "ZIDENTIFIER", "ZFILENAME"], columns)} WHERE Z_PK = @media`,

  inlineAttachments: (columns: NoteStoreColumns) =>
    `${select(INLINE_ATTACHMENT_COLUMNS, columns)} WHERE ${IS_ENTITY} AND ZIDENTIFIER = @identifier`,
} as const;

const SHOWN_NAMES: Readonly<Record<string, string>> = { ZISPASSWORDPROTECTED: "ZISLOCKED" };

/** Each kind of rows has a column of its own for the account that it belongs to. */
const ACCOUNT_COLUMN = /^ZACCOUNT\d*$/;

function select(wanted: readonly string[], columns: NoteStoreColumns): string {
  const selected = wanted.map((name) => `${nameOf(name, columns)} AS ${SHOWN_NAMES[name] ?? name}`);
  return `SELECT ${selected.join(", ")} FROM ZICCLOUDSYNCINGOBJECT`;
}

function nameOf(name: string, columns: NoteStoreColumns): string {
  if (name === "ZACCOUNT") {
    return `coalesce(${[...columns]
      .filter((each) => ACCOUNT_COLUMN.test(each))
      .concat("NULL", "NULL")
      .join(", ")})`;
  }
  if (columns.has(name)) return name;
  return name === "ZISHIDDENNOTECONTAINER" ? "0" : "NULL";
}

function isKept(columns: NoteStoreColumns, includeDeleted: boolean): string {
  return includeDeleted || !columns.has("ZMARKEDFORDELETION")
    ? ""
    : "AND coalesce(ZMARKEDFORDELETION, 0) = 0";
}
