import type { DateProperty, FlagProperty, TextProperty } from "./property-numbers.ts";

/** An archive of Outlook's, as far as an import needs it. Whatever is damaged in it throws when it is asked for. */
export interface PstArchive {
  readonly root: PstFolder;
  close(): void;
}

export interface PstFolder {
  readonly name: string;
  /** How many items it should hold. */
  readonly itemCount: number;
  items(): Iterable<PstEntry>;
  folders(): Iterable<PstFolder>;
}

export interface PstEntry {
  /** By which the archive knows the item. */
  readonly nodeId: string;
  open(): PstItem;
}

export interface PstItem {
  /** Empty when the item has no such property. */
  text(name: TextProperty): string;
  time(name: DateProperty): Date | null;
  /** Whether it bears the mark of a draft. */
  readonly isUnsent: boolean;
  /** Nothing when the item has no such property. */
  flag(name: FlagProperty): boolean | undefined;
  readBody(format: "text" | "html" | "rtf"): string;
  readonly attachmentCount: number;
  attachment(index: number): PstAttachment;
}

export type TellLoss = (cause: unknown) => void;

export interface PstAttachment {
  readonly name: string;
  readonly mimeType: string;
  readonly creationTime: Date | null;
  readonly modificationTime: Date | null;
  /** Of a series of appointments, a single date that was changed. */
  readonly changedDate?: PstItem;
  /** Nothing when it is no file. An attached mail may lose files of its own, which are told one by one. */
  read(tellLoss: TellLoss): Buffer | undefined;
}
