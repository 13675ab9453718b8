/** The object that the back end adds to every page. Only this folder may use it. */
interface Bridge {
  /** Rejects with the back end's error. Its text is the sentence for the user, and it has a `kind`. */
  invoke(command: string, args?: object): Promise<unknown>
  /** Returns a function that stops listening. */
  listen(event: string, handler: (payload: unknown) => void): () => void
}

export interface Environment {
  readonly environment: string
  readonly apiUrl: string
  readonly releaseApiUrl: string
  readonly buildChannel: string | null
  readonly deeplinkScheme: string
}

declare global {
  interface Window {
    readonly __VOSTEL__: Bridge
    readonly __VOSTEL_ENVIRONMENT__: Environment | null
  }
}

export const environment = () => window.__VOSTEL_ENVIRONMENT__
