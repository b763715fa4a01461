/** What the window asks about iPhone backups on this computer. */
export const IPhoneBackupIpcChannel = {
  /** Answers a list of `IPhoneBackupInfo`, the newest first. */
  LIST_BACKUPS: "iphone-backup:list-backups",
  /** With {`backupPath`}; answers an `IPhoneBackupValidation`. */
  VALIDATE_BACKUP: "iphone-backup:validate-backup",
} as const;

export interface IPhoneBackupInfo {
  readonly path: string;
  readonly deviceName: string;
  readonly deviceType: string;
  /** ISO 8601, or empty. */
  readonly lastBackupDate: string;
  readonly isEncrypted: boolean;
  readonly udid: string;
}

export type IPhoneBackupValidation =
  | {
      readonly valid: true;
      readonly isEncrypted: false;
      readonly hasIMessageData: true;
      readonly deviceName: string;
      readonly conversationCount: number;
    }
  | { readonly valid: false; readonly isEncrypted?: true; readonly error: string };
