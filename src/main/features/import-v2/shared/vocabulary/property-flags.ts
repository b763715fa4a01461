/** What the content of a block holds, for filters and icons. */
export interface PropertyFlags {
  hasImage: boolean;
  hasVideo: boolean;
  hasAudio: boolean;
  hasDocument: boolean;
  hasAttachments: boolean;
  hasCodeBlock: boolean;
  hasLink: boolean;
}

export const DEFAULT_PROPERTY_FLAGS: Readonly<PropertyFlags> = Object.freeze({
  hasImage: false,
  hasVideo: false,
  hasAudio: false,
  hasDocument: false,
  hasAttachments: false,
  hasCodeBlock: false,
  hasLink: false,
});
