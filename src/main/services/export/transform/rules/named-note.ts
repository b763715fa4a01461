import { sanitizeFilename } from "../page-path.ts";
import type { AnnotationAttributes } from "../transform-rule.ts";

/** Of a link that was written as `[[Kyoto|the city]]`. */
export const findNamedNote = ({ written }: AnnotationAttributes): string | undefined =>
  /^!?\[\[([^\]|#]+)/.exec(String(written))?.[1];

/** Some addresses have the name of their page in small letters, with dashes for blanks. */
export const isNameOf = (page: string, name: string): boolean =>
  sanitizeFilename(page) === sanitizeFilename(name);
