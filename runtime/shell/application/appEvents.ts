import { EventEmitter } from "node:events";

/** The emitter behind `app`, for modules that emit its events. app.ts adds the other members. */
export const appEvents = new EventEmitter();
