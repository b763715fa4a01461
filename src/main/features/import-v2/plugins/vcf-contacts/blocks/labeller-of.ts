import { normalizeAppleLabel } from "../../../shared/address-book/contact-names.ts";
import type { VcfChannelValue, VcfContact } from "../parser/vcf-records.ts";

/** Some programs write a person's own label as a property beside the one that it belongs to. */
export function labellerOf({ unknownProperties }: VcfContact) {
  const ownLabels = new Map(
    unknownProperties
      .filter(({ nameCanonical, valueDecoded }) => nameCanonical === "X-ABLABEL" && valueDecoded)
      .map(({ group, valueDecoded }) => [group, normalizeAppleLabel(valueDecoded)]),
  );
  return ({ types, group }: Pick<VcfChannelValue, "types" | "group">): string | undefined => {
    const [firstType, ...others] = types;
    const type = firstType ?? (group === null ? undefined : ownLabels.get(group));
    // Whoever calls it would hear a whistle.
    return type && others.includes("fax") ? `${type} fax` : type;
  };
}
