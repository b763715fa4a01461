/*
 * Maps tokens to implementations and builds services on demand. Binding only stores the
 * implementation; the first resolve of a singleton constructs it, after resolving the dependencies
 * declared for its class through the same container. Declarations are kept by class and apart from
 * the bindings, so they must be registered before the class is first constructed, but may come
 * before or after its binding.
 */
import { DependencyResolutionError } from "./dependency-resolution-error.ts";
import type { ServiceToken } from "./service-token.ts";

// biome-ignore lint/suspicious/noExplicitAny: a service's constructor takes whatever its dependencies are.
export type ServiceClass<Service = unknown> = new (...dependencies: any[]) => Service;

export interface BindingOptions {
  /** "singleton" shares one instance; any other lifetime makes a new one at every resolve. */
  type: string;
}

export interface InjectableMetadata {
  dependencies: readonly ServiceToken[];
}

interface Binding {
  readonly implementation: unknown;
  readonly type: string;
  /**
   * Set only for singletons, once construction has succeeded.
   */
  instance?: unknown;
}

/** Holds every shared service of the process under its token. */
export class DIContainer {
  static #instance: DIContainer | undefined;

  readonly #bindings = new Map<ServiceToken, Binding>();
  readonly #injectables = new Map<ServiceClass, InjectableMetadata>();

  private constructor() {}

  static getInstance(): DIContainer {
    DIContainer.#instance ??= new DIContainer();
    return DIContainer.#instance;
  }

  bind<Service>(
    token: ServiceToken<Service>,
    implementation: NoInfer<Service> | ServiceClass<NoInfer<Service>>,
    options: BindingOptions,
  ): void {
    if (this.#bindings.has(token)) {
      throw new DependencyResolutionError(`Binding already exists for token: ${token}`);
    }
    try {
      this.rebind(token, implementation, options);
    } catch (error) {
      console.error(`Failed to bind token: ${token}`);
      throw error;
    }
  }

  rebind<Service>(
    token: ServiceToken<Service>,
    implementation: NoInfer<Service> | ServiceClass<NoInfer<Service>>,
    options: BindingOptions,
  ): void {
    // A fresh entry has no instance, so the next resolve uses the new implementation. Whoever
    // already holds the old service keeps it.
    this.#bindings.set(token, { implementation, type: options.type });
  }

  resolve<Service>(token: ServiceToken<Service>): Service {
    const binding = this.#bindings.get(token);
    if (!binding) throw new DependencyResolutionError(`No binding found for token: ${token}`);
    if (binding.type !== "singleton") return this.#create(binding.implementation) as Service;
    // If construction throws, nothing is assigned and a later resolve tries again.
    if (binding.instance === undefined) binding.instance = this.#create(binding.implementation);
    return binding.instance as Service;
  }

  registerInjectable(service: ServiceClass, metadata: InjectableMetadata): void {
    this.#injectables.set(service, metadata);
  }

  hasBinding(token: ServiceToken): boolean {
    return this.#bindings.has(token);
  }

  removeBinding(token: ServiceToken): void {
    this.#bindings.delete(token);
  }

  reset(): void {
    this.#bindings.clear();
    this.#injectables.clear();
  }

  #create(implementation: unknown): unknown {
    if (!isClass(implementation)) return implementation;
    // A class without a declaration is constructed with no arguments.
    const dependencies = this.#injectables.get(implementation)?.dependencies ?? [];
    // Each dependency is resolved completely before the constructor runs, so declared dependencies
    // must not form a circle.
    return new implementation(...dependencies.map((dependency) => this.resolve(dependency)));
  }
}

/** Declares what a class's constructor receives, in order: `Injectable(A, B)(Service)` below the class. */
export function Injectable(...dependencies: ServiceToken[]): (service: ServiceClass) => void {
  return (service) => DIContainer.getInstance().registerInjectable(service, { dependencies });
}

/**
 * Tells classes from other functions by their source text, so a bound plain function is handed out
 * as it is. The word boundary keeps out a method such as `classify() {}`, and borrowing toString
 * from Function.prototype bypasses a static toString of the class itself.
 */
function isClass(value: unknown): value is ServiceClass {
  return typeof value === "function" && /^class\b/.test(Function.prototype.toString.call(value));
}
