export interface AppleContactPhone {
  /** As the address book has it. */
  readonly number: string;
  readonly label: string;
}

export interface AppleContactEmail {
  /** In lower case. */
  readonly address: string;
  readonly label: string;
}

/** A card of an Apple address book, be it of a Mac or of a phone. */
export interface AppleContact {
  readonly sourceId: string;
  readonly firstName?: string | undefined;
  readonly lastName?: string | undefined;
  /** Empty on a card without a name. */
  readonly fullName: string;
  readonly nickname?: string | undefined;
  readonly organization?: string | undefined;
  readonly jobTitle?: string | undefined;
  readonly department?: string | undefined;
  readonly phones: readonly AppleContactPhone[];
  readonly emails: readonly AppleContactEmail[];
  readonly createdAt?: Date | undefined;
  readonly modifiedAt?: Date | undefined;
  /** The row as it was read. */
  readonly original: Readonly<Record<string, unknown>>;
}
