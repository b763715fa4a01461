import { getExtension } from "../../../filesystem/paths/mime-types.ts";
import {
  type Confidence,
  extensionsOf,
  isGenericMimeType,
  isLooseMimeType,
  isMorePrecise,
  isZipPackage,
  mimeTypeOfExtension,
  mimeTypeOfUniformType,
  normalizeMimeType,
} from "./known-file-types.ts";
import { readFileSignature } from "./read-file-signature.ts";

export interface ResourceIdentityInput {
  /** The file's name in its source. */
  readonly originalName: string;
  /** With or without its dot. */
  readonly declaredExtension?: string | undefined;
  readonly declaredMimeType?: string | undefined;
  /** The package that the file came from. */
  readonly container?:
    | { readonly kind: string; readonly partPath: string; readonly contentType?: string | undefined }
    | undefined;
  /** A uniform type identifier, such as "public.jpeg". */
  readonly uti?: string | undefined;
  readonly headBuffer?: Uint8Array | undefined;
}

/** One hint at what a file is. */
export interface IdentityEvidence {
  readonly source: "magic-bytes" | "declared-mime" | "container" | "uti" | "extension" | "fallback";
  readonly value: string;
  readonly mimeType?: string | undefined;
  readonly extension?: string | undefined;
  readonly weight: number;
  readonly confidence?: Confidence;
}

export type ResourceType = "image" | "video" | "audio" | "document" | "other";

export interface IdentityDiagnostic {
  readonly code: "resource_identity_declared_mime_conflict" | "resource_identity_extension_conflict";
  readonly message: string;
}

export interface ResourceIdentity {
  /** The name under which the file is stored. */
  readonly canonicalName: string;
  readonly extension: string;
  readonly mimeType: string;
  readonly resourceType: ResourceType;
  readonly confidence: Confidence;
  readonly evidence: readonly IdentityEvidence[];
  readonly diagnostics: readonly IdentityDiagnostic[];
}

type Candidate = IdentityEvidence & { readonly mimeType: string };

const WEIGHTS = {
  signature: 100,
  zipSignature: 60,
  uti: 70,
  declared: 55,
  extension: 50,
  loose: 40,
  unknown: 20,
};
const UNNAMED = "file";
const UNKNOWN_TYPE = "application/octet-stream";
const FALLBACK: Candidate = {
  source: "fallback",
  value: UNKNOWN_TYPE,
  mimeType: UNKNOWN_TYPE,
  extension: "bin",
  weight: 0,
  confidence: "low",
};

/** Decides what a file is from all that its source says about it and from its first bytes. */
export function resolveResourceIdentity(input: ResourceIdentityInput): ResourceIdentity {
  const name = normalizeName(input.originalName);
  const currentExtension = extensionOfName(name) ?? normalizeExtension(input.declaredExtension);
  const declared = weighDeclaredType(input);
  const hints = [
    weighSignature(input.headBuffer),
    declared,
    weighUniformType(input.uti),
    weighExtension(currentExtension),
  ].filter((hint) => hint !== undefined);
  const chosen = choose(hints.filter(hasMimeType));
  const { mimeType, confidence = "low" } = chosen ?? FALLBACK;
  const extension = chooseExtension(mimeType, currentExtension);
  return {
    canonicalName: withExtension(name, extension),
    extension,
    mimeType,
    resourceType: resourceTypeOf(mimeType),
    confidence,
    evidence: chosen ? hints : [...hints, FALLBACK],
    diagnostics: chosen?.source === "magic-bytes" ? findConflicts(mimeType, declared, currentExtension) : [],
  };
}

/**
 * The name under which a file is stored whose type is known already. It is the one that `resolveResourceIdentity` gives:
 * for files that aren't read again, and for those whose name stands elsewhere in their source than their bytes.
 */
export function canonicalNameOf(originalName: string, mimeType: string): string {
  const name = normalizeName(originalName);
  return withExtension(name, chooseExtension(mimeType, extensionOfName(name)));
}

function hasMimeType(hint: IdentityEvidence): hint is Candidate {
  return hint.mimeType !== undefined;
}

function weighSignature(head: Uint8Array | undefined): IdentityEvidence | undefined {
  const signature = readFileSignature(head);
  if (!signature) return undefined;
  const weight = signature.mimeType === "application/zip" ? WEIGHTS.zipSignature : WEIGHTS.signature;
  return { source: "magic-bytes", value: signature.mimeType, ...signature, weight, confidence: "high" };
}

function weighDeclaredType({
  declaredMimeType,
  container,
}: ResourceIdentityInput): IdentityEvidence | undefined {
  const declared = normalizeMimeType(declaredMimeType);
  const mimeType = declared ?? normalizeMimeType(container?.contentType);
  if (mimeType === undefined) return undefined;
  const value = (declared === undefined ? container?.contentType : declaredMimeType) ?? mimeType;
  const [extension] = extensionsOf(mimeType);
  const source = declared === undefined ? "container" : "declared-mime";
  return { source, value, mimeType, extension, ...trustIn(extension && mimeType, WEIGHTS.declared) };
}

function weighUniformType(uti: string | undefined): IdentityEvidence | undefined {
  const value = uti?.trim().toLowerCase() ?? "";
  const mimeType = mimeTypeOfUniformType(value);
  if (mimeType === undefined || isGenericMimeType(mimeType)) return undefined;
  const [extension] = extensionsOf(mimeType);
  return { source: "uti", value, mimeType, extension, weight: WEIGHTS.uti, confidence: "high" };
}

function weighExtension(extension: string | undefined): IdentityEvidence | undefined {
  if (extension === undefined) return undefined;
  const mimeType = mimeTypeOfExtension(extension);
  return {
    source: "extension",
    value: extension,
    mimeType,
    extension,
    ...trustIn(mimeType, WEIGHTS.extension),
  };
}

function trustIn(knownMimeType: string | undefined, weight: number) {
  if (!knownMimeType) return { weight: WEIGHTS.unknown, confidence: "low" } as const;
  if (isLooseMimeType(knownMimeType)) return { weight: WEIGHTS.loose, confidence: "low" } as const;
  return { weight, confidence: "medium" } as const;
}

function choose(hints: readonly Candidate[]): Candidate | undefined {
  const signature = hints.find(({ source }) => source === "magic-bytes");
  const candidates = hints.filter((hint) => hint === signature || !isGenericMimeType(hint.mimeType));
  if (signature?.mimeType === "video/mp4") {
    // The container of films also holds mere sound.
    const sound = heaviest(candidates.filter(({ mimeType }) => mimeType.startsWith("audio/")));
    if (sound) return sound;
  }
  if (signature?.mimeType === "application/zip") {
    const zipPackage = candidates.find(({ mimeType }) => isZipPackage(mimeType));
    if (zipPackage) return zipPackage;
  }
  return heaviest(candidates);
}

/** The first of those that weigh the same. */
function heaviest(candidates: readonly Candidate[]): Candidate | undefined {
  return candidates.toSorted((a, b) => b.weight - a.weight)[0];
}

function findConflicts(
  chosen: string,
  declared: IdentityEvidence | undefined,
  currentExtension: string | undefined,
): IdentityDiagnostic[] {
  const diagnostics: IdentityDiagnostic[] = [];
  const declaredType = declared?.mimeType;
  if (declaredType !== undefined && !isGenericMimeType(declaredType) && declaredType !== chosen) {
    const message = `Declared MIME ${declaredType} conflicts with detected ${chosen}.`;
    diagnostics.push({ code: "resource_identity_declared_mime_conflict", message });
  }
  if (currentExtension !== undefined && !fits(currentExtension, chosen)) {
    const message = `Extension .${currentExtension} conflicts with detected ${chosen}.`;
    diagnostics.push({ code: "resource_identity_extension_conflict", message });
  }
  return diagnostics;
}

function chooseExtension(mimeType: string, currentExtension: string | undefined): string {
  if (currentExtension !== undefined && fits(currentExtension, mimeType)) return currentExtension;
  return extensionsOf(mimeType)[0] ?? currentExtension ?? "bin";
}

function fits(extension: string, mimeType: string): boolean {
  if (mimeType === UNKNOWN_TYPE || extensionsOf(mimeType).includes(extension)) return true;
  const isUnknown = mimeTypeOfExtension(extension) === undefined;
  return (isLooseMimeType(mimeType) && isUnknown) || isMorePrecise(extension, mimeType);
}

function resourceTypeOf(mimeType: string): ResourceType {
  const [family] = mimeType.split("/", 1);
  if (family === "image" || family === "video" || family === "audio") return family;
  return DOCUMENT_MIME_TYPES.test(mimeType) ? "document" : "other";
}

const DOCUMENT_MIME_TYPES =
  /^(?:text\/|application\/(?:(?:pdf|x-pdf|msword|json|rtf)$|vnd\.(?:openxmlformats-officedocument|ms-|oasis\.opendocument|apple\.(?:numbers|keynote))))/;

/** Some can't be seen. Others turn the text behind them around, so that "gpj.exe" looks like a picture. */
export const DECEPTIVE_CHARACTERS = /[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu;

/** Some sources give the whole path. */
function normalizeName(originalName: string): string {
  const name = originalName.replace(/^.*[/\\]/s, "").replace(DECEPTIVE_CHARACTERS, "");
  return name.trim() || UNNAMED;
}

function extensionOfName(name: string): string | undefined {
  return normalizeExtension(getExtension(name));
}

function normalizeExtension(text: string | undefined): string | undefined {
  return /^\.?([a-z0-9_+-]{1,16})$/.exec(text?.trim().toLowerCase() ?? "")?.[1];
}

/** What merely looks like an extension, as in "Report 2.1", stays. */
function withExtension(name: string, extension: string): string {
  const current = extensionOfName(name);
  const isExtension =
    current !== undefined && (current === extension || mimeTypeOfExtension(current) !== undefined);
  const stem = isExtension ? name.slice(0, name.lastIndexOf(".")) : name;
  return `${stem}.${extension}`;
}
