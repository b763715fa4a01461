import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { advise } from "../../../../../shared/imports/refusal.ts";
import { nameOfPart } from "../plugins/claude/export-parts.ts";
import { type ExportNode, listBelow, listFiles } from "./export-node.ts";
import { isListOfLinks } from "./identify.ts";
import { type Findings, isProvenForOther } from "./own-files.ts";

/** One download that came in several archives, any of which may have been unpacked. */
export interface GatheredParts {
  readonly kind: string;
  readonly parts: readonly ExportNode[];
  /** Those that are there again, and later. */
  readonly olderParts: readonly ExportNode[];
  /** The list from which the parts were downloaded. */
  readonly lists: readonly ExportNode[];
}

export const OLDER_PART = advise(
  "It is there twice.",
  "The later one counts. If this one is of another account, drop it by itself.",
);

const RECORDS = /^(?:conversations|projects|users|memories)\.json$/;
const OF_PROJECT = /[\\/]projects[\\/][^\\/]+\.json$/;

/** Claude hands out its export in parts. A single one is an export as well. Undefined when there is none. */
export function gatherParts(nodes: readonly ExportNode[], findings: Findings): GatheredParts | undefined {
  const found = nodes.filter(
    (node) => node.isDirectory && nameOfPart(node.name) && isOfClaude(node, findings),
  );
  if (!found.some((node) => listFiles(node).some(isOfEntries))) return undefined;
  const byName = Map.groupBy(found, ({ name }) => nameOfPart(name)!);
  const copies = [...byName.values()].map((group) => group.toSorted(byAge));
  return {
    kind: CLAUDE.id,
    // The first one stands for the export: only it is asked whose that is.
    parts: copies
      .map(([latest]) => latest!)
      .toSorted((one, other) => tellsAccount(other) - tellsAccount(one)),
    olderParts: copies.flatMap(([, ...older]) => older),
    lists: nodes.filter(({ name, isDirectory }) => !isDirectory && isListOfLinks(name)),
  };
}

/** The folders below what was chosen in which such parts lie side by side. */
export const gatherPartsBelow = (
  chosen: ExportNode,
  archives: ReadonlyMap<string, ExportNode>,
  findings: Findings,
): readonly { readonly folder: ExportNode; readonly gathered: GatheredParts }[] =>
  [chosen, ...listBelow(chosen).folders].flatMap((folder) => {
    const nodes = folder.children?.map((child) => archives.get(child.path) ?? child) ?? [];
    const gathered = gatherParts(nodes, findings);
    return gathered ? [{ folder, gathered }] : [];
  });

const byAge = (one: ExportNode, other: ExportNode): number => Number(other.updatedAt) - Number(one.updatedAt);

const isOfEntries = ({ name, path }: ExportNode): boolean =>
  /^(?:conversations|projects)\.json$/.test(name) || OF_PROJECT.test(path);

const tellsAccount = (part: ExportNode): number =>
  Number(listFiles(part).some(({ name }) => name === "users.json"));

/** People number their folders, too: "holiday-001". */
function isOfClaude(part: ExportNode, findings: Findings): boolean {
  const files = listFiles(part);
  if (files.some((file) => isProvenForOther(CLAUDE, file, findings))) return false;
  return (
    files.some((file) => RECORDS.test(file.name) || OF_PROJECT.test(file.path)) ||
    (files.length > 0 && files.every(({ name }) => /\.json$/i.test(name)))
  );
}
