/*
 * Holds the texts and settings of the dialogs the application shows, as functions that build a new
 * request on each call. The permission presets suit showSystemPermissionDialog, and the two
 * destructive ones suit showDestructiveActionDialog. The link and certificate presets return plain
 * warning data with types of their own.
 */
import type { DestructiveDialogRequest } from "./show-destructive-action-dialog.ts";
import type { PermissionDialogRequest } from "./show-system-permission-dialog.ts";

/** Data for a warning before a link leaves the application. */
export interface ExternalLinkWarning {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly level: "info";
  readonly recommendation: string;
  readonly buttons: readonly {
    readonly label: string;
    readonly id: string;
    readonly style: "default" | "safe";
  }[];
  /**
   * Index into buttons, counted from 0, so it has to be adjusted when the buttons are reordered.
   */
  readonly defaultButton: number;
}

/** Data for a warning about a server's certificate. */
export interface CertificateWarning {
  readonly certificate: { readonly commonName: string };
  readonly errorType: "self-signed";
  readonly errorDetail: string;
  readonly allowRemember: boolean;
}

/**
 * Shared by the camera and microphone presets. As their detail it replaces the numbered steps that
 * the permission dialog shows by default.
 */
const CHANGEABLE_LATER = "You can change this permission later in your system settings.";

export const DialogPresets = {
  // Without a title the dialog makes one from the permission's display name, here "Camera Access
  // Required".
  cameraForCalls: (): PermissionDialogRequest => ({
    permissionType: "camera",
    message: "This application needs access to your camera for video calls.",
    detail: CHANGEABLE_LATER,
    required: false,
  }),

  microphoneForCalls: (): PermissionDialogRequest => ({
    permissionType: "microphone",
    message: "This application needs access to your microphone for voice calls.",
    detail: CHANGEABLE_LATER,
    required: false,
  }),

  // The detail speaks of choosing a screen, so the default steps for the system settings don't
  // appear.
  screenSharing: (): PermissionDialogRequest => ({
    permissionType: "screen",
    message: "This application wants to share your screen.",
    detail: "You will be able to choose which screen or window to share.",
    required: false,
  }),

  clipboardAccess: (): PermissionDialogRequest => ({
    permissionType: "clipboard",
    message: "This application wants to access your clipboard.",
    detail: "This allows reading and writing clipboard content.",
    required: false,
  }),

  // The message given here takes precedence over the one the dialog would build from featureName,
  // so the feature's name doesn't appear in the text. The detail likewise replaces the default
  // steps.
  fullDiskAccessForImessage: (): PermissionDialogRequest => ({
    permissionType: "full-disk-access",
    featureName: "iMessage Import",
    message: "Kestrune needs Full Disk Access to read your iMessage history.",
    detail: "Your messages stay on your device and are never sent to external servers.",
  }),

  fullDiskAccessForAppleNotes: (): PermissionDialogRequest => ({
    permissionType: "full-disk-access",
    featureName: "Apple Notes Import",
    message: "Kestrune needs Full Disk Access to read your Apple Notes.",
    detail: "Your notes stay on your device and are never sent to external servers.",
  }),

  // Puts each category on a line of its own with a bullet, followed by a blank line and the
  // warning. The line breaks inside the template are part of the text shown, so indenting them
  // would show up in the dialog. The level "critical" makes the dialog an error box.
  clearDataConfirmation: (categories: readonly string[]): DestructiveDialogRequest => ({
    title: "Confirm Data Deletion",
    message: "You are about to permanently delete the following data:",
    detail: `${categories.map((category) => `• ${category}`).join("\n")}

This action cannot be undone. The app will close after deletion.`,
    level: "critical",
    buttons: { confirm: "Delete Data", cancel: "Cancel" },
  }),

  // The name serves as title, question and button. "Reset Vault" gives "Confirm Reset Vault", "Are
  // you sure you want to reset vault?" and a button "Reset Vault". The whole name is lowercased in
  // the question, proper names included.
  destructiveAction: (actionName: string, affected: string): DestructiveDialogRequest => ({
    title: `Confirm ${actionName}`,
    message: `Are you sure you want to ${actionName.toLowerCase()}?`,
    detail: affected,
    level: "warning",
    buttons: { confirm: actionName, cancel: "Cancel" },
  }),

  // The default button is number 1, Cancel, so the link opens only by a deliberate choice.
  externalLink: (url: string): ExternalLinkWarning => ({
    title: "Open External Link",
    message: "You are about to open an external link:",
    detail: url,
    level: "info",
    recommendation: "Only proceed if you trust this link.",
    buttons: [
      { label: "Open Link", id: "open", style: "default" },
      { label: "Cancel", id: "cancel", style: "safe" },
    ],
    defaultButton: 1,
  }),

  // Only the common name varies; the error type is fixed by the CertificateWarning type.
  selfSignedCert: (commonName: string): CertificateWarning => ({
    certificate: { commonName },
    errorType: "self-signed",
    errorDetail: "This certificate is not signed by a trusted authority.",
    allowRemember: true,
  }),
};
