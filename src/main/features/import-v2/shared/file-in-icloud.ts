const PLACEHOLDER = /^\.(.+)\.icloud$/;

/**
 * "letter.pdf" for ".letter.pdf.icloud": on older Macs, that stands for a file which lies in iCloud only. Nothing for all other
 * names.
 */
export const fileInICloud = (name: string): string | undefined => PLACEHOLDER.exec(name)?.[1];
