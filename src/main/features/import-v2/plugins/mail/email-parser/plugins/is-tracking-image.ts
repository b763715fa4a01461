/** Addresses under which mailing services count who opens a mail. */
export const TRACKING_IMAGE_PATTERNS: readonly RegExp[] = [
  /\/track(?:ing)?\/open/i,
  /\/wf\/open\?/i,
  /\/e(?:mail)?[-_]?open[./?]/i,
  /\/open\.(?:aspx|gif|php|png)\b/i,
  /google-analytics\.com\/(?:g\/)?collect/i,
  /facebook\.com\/tr[/?]/i,
  /\.awstrack\.me\/I0\//,
];

export interface ImageTraits {
  readonly url: string;
  readonly alt: string;
  readonly width?: number;
  readonly height?: number;
}

/** Whether an image is there to tell its sender that the mail was opened. */
export function isTrackingImage({ url, alt, width, height }: ImageTraits, maxPixels: number): boolean {
  if (width !== undefined && height !== undefined && width <= maxPixels && height <= maxPixels) return true;
  if (TRACKING_IMAGE_PATTERNS.some((pattern) => pattern.test(url))) return true;
  return alt === "" && /track|pixel|beacon/.test(url);
}
