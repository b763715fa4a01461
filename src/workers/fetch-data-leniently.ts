import { answerStartMessage } from "../main/libs/answer-start-message.ts";
import { fetchDataLenient } from "../main/libs/fetch-data-lenient.ts";
import type { SqliteFetchQuery } from "../main/libs/fetch-data-strict.ts";

interface LenientFetch {
  readonly query: SqliteFetchQuery;
  readonly dbPath: string;
}

/** Other programs' databases can be large, and have no index for what we ask. */
answerStartMessage(({ query, dbPath }: LenientFetch) => fetchDataLenient(query, dbPath));
