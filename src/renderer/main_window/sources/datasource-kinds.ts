import { Database, type LucideIcon } from "lucide-react";
import { DATASOURCES, FORMER_DATASOURCES } from "../../../../shared/datasources/datasources.ts";
import { DATASOURCE_ICONS } from "./datasource-icons.ts";

/** What people call a kind of source and the entries at its top. */
export interface DatasourceKind {
  readonly name: string;
  readonly icon: LucideIcon;
  /** "conversation", "conversations". */
  readonly entry: readonly [one: string, many: string];
}

const KINDS: ReadonlyMap<string, DatasourceKind> = new Map(
  [...DATASOURCES, ...FORMER_DATASOURCES].map(({ id, name, icon, entry }) => [
    id,
    { name, icon: DATASOURCE_ICONS[icon], entry },
  ]),
);

export const ANY_ENTRY: DatasourceKind["entry"] = ["entry", "entries"];

/** What the entries of these kinds are called together: "messages", or "entries" where the kinds have other words. */
export const nameEntries = (datasourceNames: readonly string[]): DatasourceKind["entry"] =>
  nameTogether(datasourceNames.map((name) => kindOf(name).entry));

export function nameTogether([
  first,
  ...others
]: readonly DatasourceKind["entry"][]): DatasourceKind["entry"] {
  return first && others.every(([, many]) => many === first[1]) ? first : ANY_ENTRY;
}

/** A kind that the window doesn't know yet is called by its own name. */
export function kindOf(datasourceName: string): DatasourceKind {
  return KINDS.get(datasourceName) ?? { name: toWords(datasourceName), icon: Database, entry: ANY_ENTRY };
}

function toWords(name: string): string {
  const words = name.replaceAll(/[-_]+/g, " ").trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
