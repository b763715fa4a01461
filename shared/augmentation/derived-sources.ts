/** Under this datasource, a vault keeps the texts that were derived from others. */
export const DERIVED_DATASOURCE = "Kestrune";

/** The source that holds them. */
export const DERIVED_TEXTS_SOURCE = "Derived texts";

/** Those that came from sources which the AI may not read. */
export const CLOSED_TEXTS_SOURCE = "Derived texts, kept out";

type Access = "allowed" | "denied";

export interface NamedSource {
  readonly name: string;
  readonly datasourceName: string | null;
}

const ACCESS: Readonly<Record<string, Access>> = {
  [DERIVED_TEXTS_SOURCE]: "allowed",
  [CLOSED_TEXTS_SOURCE]: "denied",
};

/**
 * The AI's only access to one of the two sources above, which are found by their names. Nothing for all others, of which
 * people decide both. An earlier version let people rename these two: what they called otherwise is like any other.
 */
export const fixedAccessOf = ({ name, datasourceName }: NamedSource): Access | undefined =>
  datasourceName === DERIVED_DATASOURCE ? ACCESS[name] : undefined;

/** Why the source can't get another name, if that is so. */
export const explainFixedName = (source: NamedSource): string | undefined =>
  fixedAccessOf(source) && `“${source.name}” keeps its name, by which Kestrune finds it.`;

/** Why the source can't get this access, if that is so. */
export function explainFixedAccess(source: NamedSource, wanted: Access): string | undefined {
  const access = fixedAccessOf(source);
  if (!access || access === wanted) return undefined;
  return `What the assistant may read in “${source.name}” is decided at the sources from which its texts came.`;
}
