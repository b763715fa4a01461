import type { ModelCallArguments, ModelCallResponse, TurnInterceptor } from "../turn-interceptor.ts";

export interface ComposedInterceptors {
  runBeforeModelCall(call: ModelCallArguments): Promise<ModelCallArguments>;
  runAfterModelCall(response: ModelCallResponse, call: ModelCallArguments): Promise<ModelCallResponse>;
}

/** Each interceptor gets what the one before it has made. */
export function composeTurnInterceptors(interceptors: readonly TurnInterceptor[] = []): ComposedInterceptors {
  return {
    async runBeforeModelCall(call) {
      let current = call;
      for (const interceptor of interceptors) {
        current = (await interceptor.beforeModelCall?.(current)) ?? current;
      }
      return current;
    },
    async runAfterModelCall(response, call) {
      let current = response;
      for (const interceptor of interceptors) {
        current = (await interceptor.afterModelCall?.(current, call)) ?? current;
      }
      return current;
    },
  };
}
