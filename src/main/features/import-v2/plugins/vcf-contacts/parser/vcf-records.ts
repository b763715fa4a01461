/** A problem with one line. What could be read of its card is kept. */
export interface VcfDiagnostic {
  readonly code: "VCF_MALFORMED_LINE_RECOVERED" | "VCF_DECODE_FAILED";
  readonly message: string;
  readonly recoverable: boolean;
  /** From 1. */
  readonly lineNumber?: number;
  readonly rawLine?: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/** A problem with one card. */
export interface VcfWarning {
  readonly code: "VCF_MISSING_FN_FALLBACK_USED" | "VCF_UNRECOGNIZED_VERSION";
  readonly message: string;
  /** From 0, like that of contacts. */
  readonly recordIndex: number;
  readonly details: Readonly<Record<string, unknown>>;
}

export interface VcfLogicalLine {
  readonly value: string;
  /** That of its first line in the file, from 1. */
  readonly lineNumber: number;
}

export interface VcfRecordFrame {
  readonly recordIndex: number;
  readonly contentLines: readonly VcfLogicalLine[];
  /** The file ends within it. */
  readonly isCutOff: boolean;
}

export interface VcfParam {
  readonly nameRaw: string;
  /** In upper case. */
  readonly nameCanonical: string;
  readonly valuesRaw: readonly string[];
  readonly wasQuoted: boolean;
}

export interface VcfContentLine {
  readonly raw: string;
  readonly group: string | null;
  readonly nameRaw: string;
  readonly nameCanonical: string;
  readonly params: readonly VcfParam[];
  readonly valueRaw: string;
  readonly lineNumber: number;
}

interface VcfTyped {
  readonly types: readonly string[];
  /** 1 is the most preferred. */
  readonly pref: number | null;
  readonly params: Readonly<Record<string, string | readonly string[]>>;
  readonly group: string | null;
}

/** An e-mail address, a phone number, a web address or one of a messenger. */
export interface VcfChannelValue extends VcfTyped {
  readonly value: string;
}

export interface VcfAddress extends VcfTyped {
  readonly poBox: string;
  readonly extended: string;
  readonly street: string;
  readonly locality: string;
  readonly region: string;
  readonly postalCode: string;
  readonly country: string;
  readonly raw: string;
}

export interface VcfStructuredName {
  readonly prefix: string;
  readonly given: string;
  readonly additional: string;
  readonly family: string;
  readonly suffix: string;
}

export interface VcfPhotoCandidate {
  readonly kind: "data-uri" | "inline-base64" | "uri";
  /** The data in base64, or where the picture is. */
  readonly value: string;
  /** As the card says it, such as "jpeg". */
  readonly mimeType: string | null;
  readonly estimatedBytes: number | null;
  readonly sourceName: string;
  readonly group: string | null;
}

export interface VcfUnknownProperty {
  readonly group: string | null;
  readonly nameRaw: string;
  readonly nameCanonical: string;
  readonly params: readonly VcfParam[];
  readonly valueRaw: string;
  readonly valueDecoded: string;
}

export interface VcfContact {
  readonly recordIndex: number;
  /** The file ends within its card. */
  readonly isCutOff: boolean;
  readonly versionDeclared: string | null;
  readonly versionInferred: string;
  readonly uid: string | null;
  /** Tells apart cards without a `uid`. The same for a card that is merely written in another way. */
  readonly fingerprint: string;
  readonly fullName: string | null;
  /** Never empty. */
  readonly displayName: string;
  readonly structuredName: VcfStructuredName | null;
  readonly nicknames: readonly string[];
  readonly emails: readonly VcfChannelValue[];
  readonly phones: readonly VcfChannelValue[];
  readonly urls: readonly VcfChannelValue[];
  readonly impps: readonly VcfChannelValue[];
  readonly addresses: readonly VcfAddress[];
  readonly organizations: readonly string[];
  readonly titles: readonly string[];
  readonly roles: readonly string[];
  readonly notes: readonly string[];
  readonly categories: readonly string[];
  readonly birthday: string | null;
  readonly anniversary: string | null;
  readonly revision: string | null;
  readonly photos: readonly VcfPhotoCandidate[];
  readonly logos: readonly string[];
  readonly sounds: readonly string[];
  readonly unknownProperties: readonly VcfUnknownProperty[];
  readonly groups: readonly string[];
  readonly diagnostics: readonly VcfDiagnostic[];
  readonly rawUnfoldedLines: readonly string[];
}

export interface VcfParseResult {
  readonly contacts: readonly VcfContact[];
  readonly diagnostics: readonly VcfDiagnostic[];
  readonly warnings: readonly VcfWarning[];
  readonly newlineStyle: string;
}
