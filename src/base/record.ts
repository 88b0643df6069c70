/** The base class of a record with many fields: its constructor copies them all. */
export function recordOf<Fields extends object>(): new (fields: Fields) => Readonly<Fields> {
  const Base = class {
    constructor(fields: Fields) {
      Object.assign(this, fields);
    }
  };
  return Base as new (
    fields: Fields,
  ) => Readonly<Fields>;
}
