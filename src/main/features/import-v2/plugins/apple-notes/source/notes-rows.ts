/** Rows as the queries of Notes' database give them. Times are seconds since the beginning of 2001. */

export interface FolderRow {
  /**
   * Core Data's primary key, unique within its table of this one database. Links between rows hold
   * such a number.
   */
  readonly Z_PK: number;
  readonly ZIDENTIFIER: string | null;
  readonly ZNAME: string | null;
  readonly ZTITLE2: string | null;
  readonly ZPARENT: number | null;
  readonly ZACCOUNT: number | null;
  readonly ZSMARTFOLDERQUERYJSON: string | null;
  readonly ZFOLDERTYPE: number | null;
  readonly ZISHIDDENNOTECONTAINER: number | null;
  /**
   * The value 0 is a valid time, the beginning of 2001, so test for null and not for truth. Adding
   * 978,307,200 gives seconds of Unix time.
   */
  readonly ZFOLDERMODIFICATIONDATE: number | null;
  readonly ZSORTORDER: number | null;
  /**
   * SQLite has no boolean type, so a flag arrives as a number or as null. A comparison with `true`
   * would never match.
   */
  readonly ZMARKEDFORDELETION: number | null;
}

export interface AccountRow {
  readonly Z_PK: number;
  /** Names the folder with its files. */
  readonly ZIDENTIFIER: string | null;
  readonly ZNAME: string | null;
}

export interface NoteRow {
  readonly Z_PK: number;
  readonly ZIDENTIFIER: string | null;
  /**
   * The digit is part of the column's name, and differs by kind of row: a folder has ZTITLE2, an
   * attachment ZTITLE.
   */
  readonly ZTITLE1: string | null;
  readonly ZSNIPPET: string | null;
  readonly ZCREATIONDATE3: number | null;
  readonly ZMODIFICATIONDATE1: number | null;
  readonly ZLASTOPENEDDATE: number | null;
  readonly ZFOLDER: number | null;
  readonly ZNOTEDATA: number | null;
  readonly ZISPINNED: number | null;
  readonly ZISLOCKED: number | null;
  readonly ZMARKEDFORDELETION: number | null;
  readonly ZNEEDSINITIALFETCHFROMCLOUD: number | null;
  readonly ZHASCHECKLIST: number | null;
  readonly ZHASCHECKLISTINPROGRESS: number | null;
  readonly ZISSYSTEMPAPER: number | null;
  readonly ZWIDGETSNIPPET: string | null;
  readonly ZHASEMPHASIS: number | null;
  readonly ZACCOUNT: number | null;
}

export interface NoteDataRow {
  readonly Z_PK: number;
  /**
   * Typed without null, which nothing checks at run time. A query that fills this row has to leave
   * out data without a note.
   */
  readonly ZNOTE: number;
  readonly ZDATA: Buffer | null;
  /**
   * A cipher with authentication needs this vector and the tag besides its key. Both may be null.
   */
  readonly ZCRYPTOINITIALIZATIONVECTOR: Buffer | null;
  readonly ZCRYPTOTAG: Buffer | null;
}

export interface AttachmentRow {
  readonly Z_PK: number;
  readonly ZIDENTIFIER: string | null;
  readonly ZTITLE: string | null;
  readonly ZTYPEUTI: string | null;
  readonly ZNOTE: number;
  readonly ZFILENAME: string | null;
  readonly ZSUMMARY: string | null;
  readonly ZMEDIA: number | null;
  readonly ZURLSTRING: string | null;
  readonly ZSIZEHEIGHT: number | null;
  readonly ZSIZEWIDTH: number | null;
  readonly ZDURATION: number | null;
  readonly ZCREATIONDATE: number | null;
  readonly ZMODIFICATIONDATE: number | null;
  /**
   * For a table, these bytes hold the graph of rows, columns and cells that `decodeMergeableTable`
   * reads. Null and empty bytes give no table there.
   */
  readonly ZMERGEABLEDATA: Buffer | null;
  readonly ZMERGEABLEDATA1: Buffer | null;
  readonly ZLINKPRESENTATIONARCHIVEDMETADATA: Buffer | null;
  readonly ZMARKUPMODELDATA: Buffer | null;
  readonly ZADDITIONALINDEXABLETEXT: string | null;
  readonly ZUSERTITLE: string | null;
  /** Of a picture in a scanned document or a gallery. */
  readonly ZPARENTATTACHMENT: number | null;
}

/** The `ZTYPEUTI` of a table. */
export const TABLE_TYPE = "com.apple.notes.table";

export interface MediaRow {
  readonly Z_PK: number;
  readonly ZIDENTIFIER: string | null;
  readonly ZFILENAME: string | null;
}

export interface InlineAttachmentRow {
  readonly Z_PK: number;
  readonly ZIDENTIFIER: string | null;
  /**
   * Another column than the ZTYPEUTI of `AttachmentRow`, so a query for both kinds has to name
   * both.
   */
  readonly ZTYPEUTI1: string | null;
  readonly ZTOKENCONTENTIDENTIFIER: string | null;
  readonly ZPARENTATTACHMENT: number | null;
  readonly ZALTTEXT: string | null;
}
