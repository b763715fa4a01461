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
}

/** What a link leads to: a document or a file of this export, a place in the same document, or an address outside. */
export type LinkTarget = ExportedTarget | LinkedBlock | OutsideAddress;
export type ExportedTarget = LinkedDocument | LinkedFile;

interface LinkedPlace {
  /** Seen from the document that has the link. */
  readonly path: string;
  /** Whether the link leads there as it is written. */
  readonly isFound: boolean;
}

export interface LinkedDocument extends LinkedPlace {
  readonly kind: "document";
  /** Seen from the top of the exported folder. */
  readonly place: string;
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

export const toOutsideAddress = (address: string): OutsideAddress | undefined =>
  address === "" || OWN_ADDRESS.test(address) ? undefined : { kind: "address", address };

/** For a text that is no part of an export: whatever it links to lies beside it. */
export function findTargetBeside({ link }: WrittenLink, targetFormat: string): LinkTarget | undefined {
  const storedName = storedNameIn(link.trim());
  if (storedName !== undefined) {
    return { kind: "file", storedName, path: `resources/${storedName}`, isFound: false };
  }
  const page = parseInternalAddress(link);
  if (page?.kind !== "page") return toOutsideAddress(link);
  const path = computePagePath(page.id, targetFormat);
  return { kind: "document", path, place: path, title: page.id, isFound: false };
}
