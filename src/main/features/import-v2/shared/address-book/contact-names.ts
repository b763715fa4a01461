type NamePart = string | null | undefined;

/** Such names begin with the family's and have no blanks. */
const EAST_ASIAN = /^[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}]+$/u;

/** Given names first. The organization is the name of a card without any. */
export function buildFullName(names: readonly NamePart[], organization: NamePart): string {
  const parts = names.flatMap((name) => name?.trim() || []);
  if (parts.length === 0) return organization?.trim() ?? "";
  return parts.every((part) => EAST_ASIAN.test(part)) ? parts.toReversed().join("") : parts.join(" ");
}

/** Apple writes its own labels as `_$!<Mobile>!$_`, and those of people as they are. */
export function normalizeAppleLabel(label: string | null | undefined): string {
  const own = /^_\$!<(.*)>!\$_$/.exec(label ?? "")?.[1];
  if (own) return own.replace(/(?<=[a-z])(?=[A-Z])/g, " ").toLowerCase();
  return label?.trim() || "other";
}
