/*
 * Wraps a failed fetch as a retryable error and sorts it by the words in its message.
 */
import { ServiceError } from "./service-error.ts";

/** The service could not be reached. */
export class NetworkError extends ServiceError {
  readonly code = "NETWORK_ERROR";
  readonly isRetryable = true;

  static fromFetchError(error: Error): NetworkError {
    return new NetworkError(error.message, error);
  }

  get isDnsError(): boolean {
    return this.#mentions("dns", "getaddrinfo");
  }

  get isConnectionRefused(): boolean {
    return this.#mentions("econnrefused", "connection refused");
  }

  get isTlsError(): boolean {
    return this.#mentions("ssl", "tls", "certificate");
  }

  /**
   * The message is lowercased and the words are not, so callers must pass lowercase words:
   * ECONNREFUSED is found by econnrefused.
   */
  #mentions(...words: string[]): boolean {
    const message = this.message.toLowerCase();
    return words.some((word) => message.includes(word));
  }
}
