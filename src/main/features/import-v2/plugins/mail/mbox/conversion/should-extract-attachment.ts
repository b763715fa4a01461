/**
 * Decides by size, MIME type and name whether an attachment is taken: each condition that is set
 * must hold, and without a filter everything passes.
 */
export interface AttachmentFilter {
  /** In bytes. */
  readonly maxSize?: number;
  readonly minSize?: number;
  /** Parts of MIME types. */
  readonly includeMimeTypes?: readonly string[];
  /**
   * Wins over includeMimeTypes: with "image/" included and "gif" excluded, image/gif is refused.
   */
  readonly excludeMimeTypes?: readonly string[];
  /**
   * Used with search, which ignores lastIndex, so a global pattern gives steady answers.
   */
  readonly filenamePattern?: RegExp;
}

export function shouldExtractAttachment(
  filename: string,
  mimeType: string,
  size: number,
  filter?: AttachmentFilter,
): boolean {
  if (!filter) return true;
  const { maxSize, minSize, includeMimeTypes = [], excludeMimeTypes = [], filenamePattern } = filter;
  const isContained = (part: string) => mimeType.toLowerCase().includes(part.toLowerCase());
  return (
    (maxSize === undefined || size <= maxSize) &&
    (minSize === undefined || size >= minSize) &&
    (includeMimeTypes.length === 0 || includeMimeTypes.some(isContained)) &&
    !excludeMimeTypes.some(isContained) &&
    (filenamePattern === undefined || filename.search(filenamePattern) !== -1)
  );
}
