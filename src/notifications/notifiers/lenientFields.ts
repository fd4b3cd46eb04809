import * as z from "zod/mini";

/*
 * Schemas for what the service sends. It may add, drop or change fields that a notifier can do without, and
 * that must not cost the user the whole notification.
 */

/** A field that counts as absent if it has the wrong type. */
export const lenient = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.catch(z.optional(schema), undefined);

/** True only for `true`. */
export const lenientFlag = () =>
  z.pipe(
    z.optional(z.unknown()),
    z.transform((value) => value === true),
  );

/** A list without its unusable items. Anything but a list counts as empty. */
export const lenientList = <Schema extends z.ZodMiniType>(item: Schema) =>
  z.pipe(
    z.optional(z.unknown()),
    z.transform((list): z.output<Schema>[] =>
      (Array.isArray(list) ? list : []).flatMap((value) => {
        const parsed = z.safeParse(item, value);
        return parsed.success ? [parsed.data] : [];
      }),
    ),
  );
