/** The server's record of the signed-in person. Fields that are not named here stay in it unchanged. */
export type UserData = {
  _id: string;
  alias: string;
  firstName: string;
  lastName: string;
  email: string;
  phone: string;
  profilePicture: string;
  dateOfBirth: number | '';
  gender: string;
  accessRole: string;
  deviceIds: string[];
  notificationPreferences: unknown[];
  [further: string]: unknown;
};

/** Somebody who tries the demo has no password, and can't come back. */
export const isGuest = ({ accessRole }: Pick<UserData, 'accessRole'>) => accessRole === 'guest';

/** The sign-in response as the server gave it, stored whole. */
export type UserSession = { token: string; refreshToken: string; user: UserData; [further: string]: unknown };

export const initialUserData: UserData = {
  _id: '',
  alias: '',
  firstName: '',
  lastName: '',
  email: '',
  phone: '',
  profilePicture: '',
  dateOfBirth: '',
  gender: '',
  accessRole: '',
  deviceIds: [''],
  notificationPreferences: [''],
};
