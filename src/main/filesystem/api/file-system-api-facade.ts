/*
 * Gives a transaction's callback a chosen part of the API, with each call passed on to the one
 * instance that opened the transaction. Arguments and results go through untouched, so
 * permissions, quotas and tracking work as they do outside a transaction.
 */
import type { TransactionReference } from "../adapters/storage-adapter.ts";
import type { FileSystemAPI } from "./file-system-api.ts";

/**
 * Takes the parameters from the API itself, so a changed signature there reaches the forwarding
 * function without an edit here.
 */
type Arguments<Operation extends keyof FileSystemAPI> = Parameters<FileSystemAPI[Operation]>;

/** The operations that a transaction's callback may use. */
export class FileSystemAPIFacade {
  readonly #api: FileSystemAPI;
  /**
   * None of the forwarded calls carries this reference; a callback that needs it reads it here.
   */
  readonly transaction: TransactionReference;

  constructor(api: FileSystemAPI, transaction: TransactionReference) {
    this.#api = api;
    this.transaction = transaction;
  }

  /**
   * These are arrow functions in fields, so they keep their instance when a callback takes them
   * out of the object. The private field is read at the time of the call, after the constructor
   * has set it.
   */
  readFile = (...args: Arguments<"readFile">) => this.#api.readFile(...args);
  writeFile = (...args: Arguments<"writeFile">) => this.#api.writeFile(...args);
  deleteFile = (...args: Arguments<"deleteFile">) => this.#api.deleteFile(...args);
  copy = (...args: Arguments<"copy">) => this.#api.copy(...args);
  exists = (...args: Arguments<"exists">) => this.#api.exists(...args);
  stat = (...args: Arguments<"stat">) => this.#api.stat(...args);
  listDirectory = (...args: Arguments<"listDirectory">) => this.#api.listDirectory(...args);
  watchDirectoryDetailed = (...args: Arguments<"watchDirectoryDetailed">) =>
    this.#api.watchDirectoryDetailed(...args);
  getDirectoryTree = (...args: Arguments<"getDirectoryTree">) => this.#api.getDirectoryTree(...args);
  listDirectoryDetailed = (...args: Arguments<"listDirectoryDetailed">) =>
    this.#api.listDirectoryDetailed(...args);
  listDirectoryRecursiveDetailed = (...args: Arguments<"listDirectoryRecursiveDetailed">) =>
    this.#api.listDirectoryRecursiveDetailed(...args);
  listDirectoryPaginated = (...args: Arguments<"listDirectoryPaginated">) =>
    this.#api.listDirectoryPaginated(...args);
  searchDetailed = (...args: Arguments<"searchDetailed">) => this.#api.searchDetailed(...args);
  getMultipleDetailed = (...args: Arguments<"getMultipleDetailed">) => this.#api.getMultipleDetailed(...args);
  compareDirectories = (...args: Arguments<"compareDirectories">) => this.#api.compareDirectories(...args);
}
