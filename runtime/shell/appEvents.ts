import { EventEmitter } from "node:events";

/** `app` as an emitter, for those that raise its events; app.ts gives it its members. */
export const appEvents = new EventEmitter();
