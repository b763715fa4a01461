/** What others need of the subsystem that derives vectors and relations from imported records. */
export interface AugmentationSubsystem {
  /** Ends what is being derived from a datastore. */
  cancelJobsForDatastore(vaultId: string, datastoreGuid: string): Promise<{ readonly cancelled: number }>;
}
