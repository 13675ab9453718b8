/** What the back end puts into every page. Only this folder may touch it. */
interface Bridge {
  /** Rejects with the back end's error: as text it is the sentence, and it has a `kind`. */
  invoke(command: string, args?: object): Promise<unknown>
  /** Gives what ends the listening. */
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
