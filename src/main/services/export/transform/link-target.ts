import { storedNameIn } from "../selection/stored-files.ts";
import { parseInternalAddress } from "./internal-address.ts";
import { computePagePath } from "./page-path.ts";

/** A link as a text has it, or its address as readers of the text get it. */
export interface WrittenLink {
  readonly link: string;
  /** `[[Kyoto]]`, which finds a note or a file wherever it lies. */
  readonly isByName?: boolean;
  /** Its words. */
  readonly shown?: string;
  /** What stood in the text where `link` is an address within the vault. */
  readonly written?: string | undefined;
}

/** What a link leads to: a document or a file of this export, a place in the same document, or an address outside. */
export type LinkTarget = ExportedTarget | LinkedBlock | OutsideAddress;
export type ExportedTarget = LinkedDocument | LinkedFile;

interface LinkedPlace {
  /** Seen from the document that has the link. */
  readonly path: string;
  /** Seen from the top of the exported folder. */
  readonly place: string;
  /** Whether the link leads there as it is written. */
  readonly isFound: boolean;
}

export interface LinkedDocument extends LinkedPlace {
  readonly kind: "document";
  /** Of its page in a graph. */
  readonly title: string;
}

/** What the vault has stored comes along. */
export interface LinkedFile extends LinkedPlace {
  readonly kind: "file";
  readonly storedName: string;
}

/** Only outliners have a name for it. */
interface LinkedBlock {
  readonly kind: "block";
  readonly uid: string;
}

interface OutsideAddress {
  readonly kind: "address";
  readonly address: string;
}

/** Only the vault itself can follow such an address. */
const OWN_ADDRESS = /^kestrune:/;
/** `[[Kyoto]]`, or `#may`, which is a place in the same note. */
const NO_ADDRESS = /^(?:!?\[\[|#|$)/;

/** Of a note that isn't exported, somebody may have the file. */
export function toOutsideAddress({ link, written = "" }: WrittenLink): OutsideAddress | undefined {
  if (link !== "" && !OWN_ADDRESS.test(link)) return { kind: "address", address: link };
  return NO_ADDRESS.test(written) ? undefined : { kind: "address", address: written };
}

/** For a text that is no part of an export: whatever it links to lies beside it. */
export function findTargetBeside(written: WrittenLink, targetFormat: string): LinkTarget | undefined {
  const { link } = written;
  const storedName = storedNameIn(link.trim());
  if (storedName !== undefined) {
    const place = `resources/${storedName}`;
    return { kind: "file", storedName, path: place, place, isFound: false };
  }
  const page = parseInternalAddress(link);
  if (page?.kind !== "page") return toOutsideAddress(written);
  const path = computePagePath(page.id, targetFormat);
  return { kind: "document", path, place: path, title: page.id, isFound: false };
}
