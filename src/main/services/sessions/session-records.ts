/** Times are milliseconds since the epoch. */
export interface SearchSession {
  readonly id: string;
  readonly startedAt: number;
  /** Null while it is open. */
  readonly endedAt: number | null;
  readonly userId?: string;
  readonly sessionType: string;
  readonly metadata?: Readonly<Record<string, unknown>>;
  readonly totalSearches: number;
  readonly totalActions: number;
}

export interface SessionHistoryRequest {
  readonly limit?: number | undefined;
  readonly offset?: number | undefined;
  readonly userId?: string | undefined;
  readonly startDate?: number | undefined;
  readonly endDate?: number | undefined;
}

export interface SessionHistory {
  /** The newest first. */
  readonly sessions: readonly SearchSession[];
  /** How many there are in all. */
  readonly total: number;
}

export interface SessionStats {
  readonly totalSessions: number;
  readonly activeSessions: number;
  readonly averageSessionDuration: number;
  readonly averageSearchesPerSession: number;
  readonly averageActionsPerSession: number;
  readonly sessionsByType: Readonly<Record<string, number>>;
}

export interface RecentSearch {
  readonly query: string;
  readonly context: { readonly type: string; readonly id: string | null };
  readonly timestamp: number;
}

/** The searches of a session, each as it was last, the latest first. */
export interface EarlierSearches {
  /** Null for searches whose session is no longer known. */
  readonly sessionId: string | null;
  readonly searches: readonly RecentSearch[];
}

/** Without a search or a session, all searches in the vault. */
export interface ForgottenSearches {
  readonly vaultId: string;
  readonly query?: string | undefined;
  readonly sessionId?: string | null | undefined;
}

export interface PopularSearch {
  readonly query: string;
  readonly count: number;
}
