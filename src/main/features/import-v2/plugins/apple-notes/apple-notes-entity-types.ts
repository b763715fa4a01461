/** The `Z_ENT` of the rows of `ZICCLOUDSYNCINGOBJECT`, in which Notes keeps nearly everything. */
export const APPLE_NOTES_ENTITY_TYPES = {
  NOTE: 12,
  FOLDER: 15,
  ATTACHMENT: 5,
  ACCOUNT: 14,
  INLINE_ATTACHMENT: 9,
} as const;
