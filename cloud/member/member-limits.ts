/** What members earn and pay. Tests start their cloud with other numbers. */
export const memberLimits = {
  /** On one page of a list. */
  listItems: 20,

  dayPoints: 10,
  dayGrowth: 1,
  makeupPrice: 20,
  makeupsAMonth: 3,
  /** For 7 days, 15 days and all days of a month. */
  weekPoints: 30,
  halfMonthPoints: 60,
  fullMonthPoints: 150,

  /** How long an event is known that may come once more. */
  eventDays: 90,

  noAdsPrice: 150,
  noAdsAMonth: 4,
  storagePrice: 300,
  storageAMonth: 1,
  vipPrice: 800,
  vipAMonth: 1,
  /** For all members together. */
  vipADay: 3,

  friendPoints: 50,
  /** How many friends earn something for whoever has invited them. */
  rewardedFriends: 20,
};
