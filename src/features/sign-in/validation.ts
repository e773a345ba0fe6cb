/** @public Takes a whole address, in small letters and without blanks around it. */
export const emailRegex = /^[a-zA-Z0-9._%+-]+@[a-zA-Z0-9.-]+\.[a-zA-Z]{2,}$/;

export function validateEmail(text: string) {
  const isValid = emailRegex.test(text.toLowerCase().trim());
  return { isValid, error: text ? 'Invalid email format' : 'Email is required' };
}

export const validatePassword = (text: string) => ({ isValid: text.length > 5, error: 'Password is required' });
