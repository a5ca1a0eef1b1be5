#include "validator/source/country_boxes.h"

namespace quorl {

// Name, code, then west, south, east and north of each box, in degrees. Derived from the outlines
// of the Digital Chart of the World.
const char* const kCountryBoxes = R"(Afghanistan	AF	60.4	29.3	74.9	38.5
Albania	AL	19.2	39.6	21.1	42.7
Algeria	DZ	-8.7	18.9	12.0	37.1
American Samoa	AS	-171.1	-11.1	-171.0	-11.0	-170.9	-14.4	-169.4	-14.1
Andorra	AD	1.4	42.4	1.8	42.7
Angola	AO	11.6	-18.1	24.1	-4.3
Anguilla	AI	-63.2	18.1	-62.9	18.4
Antarctica	AY
Antigua and Barbuda	AG	-62.4	16.9	-61.6	17.8
Arctic Ocean	XX
Argentina	AR	-73.6	-55.1	-53.6	-21.7
Armenia	AM	43.4	38.8	46.7	41.4
Aruba	AW	-70.1	12.4	-69.8	12.7
Ashmore and Cartier Islands	XX	122.9	-12.6	123.6	-12.1
Atlantic Ocean	XX
Australia	AU	112.9	-43.9	155.6	-9.2	158.6	-55.2	159.0	-54.4	159.0	-31.8	159.3	-31.4
Austria	AT	9.5	46.3	17.2	49.1
Azerbaijan	AZ	45.0	38.3	50.7	42.0
Bahamas	BS	-79.7	20.9	-72.7	27.3
Bahrain	BH	50.3	25.7	50.7	26.3
Baker Island	UM	-176.5	0.1	-176.4	0.3
Bangladesh	BD	88.0	20.5	92.7	26.7
Barbados	BB	-59.7	13.0	-59.4	13.4
Bassas da India	XX	39.6	-21.6	39.8	-21.4
Belarus	BY	23.1	51.2	32.8	56.2
Belgium	BE	2.5	49.4	6.5	51.6
Belize	BZ	-89.3	15.8	-86.8	18.5
Benin	BJ	0.7	6.2	3.9	12.5
Bermuda	BM	-64.9	32.2	-64.6	32.4
Bhutan	BT	88.7	26.7	92.2	28.4
Bolivia	BO	-69.7	-22.9	-57.4	-9.6
Bosnia and Herzegovina	BA	15.7	42.5	19.7	45.3
Botswana	BW	20.0	-27.0	29.4	-17.7
Bouvet Island	BV	3.3	-54.5	3.5	-54.4
Brazil	BR	-74.0	-33.8	-33.8	5.3	-32.5	-3.9	-32.3	-3.8	-29.4	-20.6	-28.8	-20.4
British Virgin Islands	VG	-64.8	18.2	-63.2	18.8
Brunei	BN	114.0	4.0	115.4	5.1
Bulgaria	BG	22.3	41.2	28.7	44.3
Burkina Faso	BF	-5.6	9.4	2.5	15.1
Burundi	BI	28.9	-4.5	30.9	-2.3
Cambodia	KH	102.3	9.2	107.7	14.7
Cameroon	CM	8.4	1.6	16.2	13.1
Canada	CA	-141.1	41.6	-52.6	83.2
Cape Verde	CV	-25.4	14.8	-22.6	17.2
Cayman Islands	KY	-81.5	19.2	-79.7	19.8
Central African Republic	CF	14.4	2.2	27.5	11.1
Chad	TD	13.4	7.4	24.1	23.5
Chile	CL	-75.8	-56.0	-66.4	-17.5
China	CN	73.5	18.1	134.8	53.6	111.1	15.7	112.8	17.0
Christmas Island	CX	105.5	-10.6	105.8	-10.4
Clipperton Island	XX	-109.3	10.2	-109.1	10.4
Cocos Islands	CC	96.8	-12.2	97.0	-11.8
Colombia	CO	-79.1	-4.3	-66.8	12.5
Comoros	KM	43.2	-12.5	44.6	-11.3
Cook Islands	CK	-159.9	-22.0	-157.3	-18.8
Coral Sea Islands	XX
Costa Rica	CR	-87.1	5.4	-87.0	5.6	-86.0	8.0	-82.5	11.3
Cote d'Ivoire	CI	-8.6	4.3	-2.4	10.8
Croatia	HR	13.4	42.2	19.5	46.6
Cuba	CU	-85.0	19.8	-74.1	23.3
Cyprus	CY	32.2	34.5	34.6	35.8
Czech Republic	CZ	12.0	48.5	18.9	51.1
Democratic Republic of the Congo	CD	12.2	-13.5	31.4	5.4
Denmark	DK	8.0	54.5	12.7	57.8	14.6	54.9	15.2	55.3
Djibouti	DJ	41.7	10.9	43.5	12.8
Dominica	DM	-61.5	15.2	-61.2	15.7
Dominican Republic	DO	-72.1	17.4	-68.3	20.0
East Timor	TL	124.0	-9.6	127.4	-8.1
Ecuador	EC	-92.1	-1.5	-89.2	1.7	-81.1	-5.0	-75.1	1.5
Egypt	EG	24.6	21.7	35.9	31.7
El Salvador	SV	-90.2	13.1	-87.6	14.5
Equatorial Guinea	GQ	8.4	0.8	11.4	3.8
Eritrea	ER	36.4	12.3	43.2	18.1
Estonia	EE	21.7	57.5	28.3	59.7
Ethiopia	ET	33.0	3.4	48.0	14.9
Europa Island	TF	40.3	-22.4	40.4	-22.3
Falkland Islands (Islas Malvinas)	FK	-61.4	-53.0	-57.7	-51.0
Faroe Islands	FO	-7.7	61.3	-6.2	62.5
Fiji	FJ	-180.0	-20.7	-178.2	-15.7	-175.7	-19.8	-175.0	-15.6	176.8	-19.3	180.0	-12.5
Finland	FI	19.3	59.7	31.6	70.1
France	FR	-5.2	41.3	9.6	51.1
French Guiana	GF	-54.6	2.1	-51.6	5.8
French Polynesia	PF	-154.7	-24.0	-138.3	-14.0	-144.4	-27.7	-144.2	-27.5	-140.8	-10.6	-138.5	-7.8	-137.1	-18.6	-136.3	-18.2	-136.8	-23.2	-134.8	-21.2
French Southern and Antarctic Lands	TF	50.1	-46.5	50.5	-45.9	51.6	-46.5	52.4	-46.3	68.4	-50.1	70.6	-48.4	77.5	-38.8	77.7	-37.7
Gabon	GA	8.6	-4.0	14.6	2.4
Gambia	GM	-16.9	13.0	-13.7	13.9
Gaza Strip	PS	34.2	31.2	34.6	31.6
Georgia	GE	40.0	41.0	46.8	43.6
Germany	DE	5.8	47.2	15.0	55.1
Ghana	GH	-3.3	4.7	1.2	11.2
Gibraltar	GI	-5.4	36.1	-5.3	36.2
Glorioso Islands	TF	47.2	-11.6	47.4	-11.5
Greece	GR	19.3	34.8	28.3	41.8
Greenland	GL	-73.3	59.7	-11.3	83.7
Grenada	GD	-61.8	11.9	-61.5	12.4
Guadeloupe	GP	-61.9	15.8	-61.0	16.6
Guam	GU	144.6	13.2	145.0	13.7
Guatemala	GT	-92.3	13.7	-88.2	17.9
Guernsey	GG	-2.7	49.4	-2.1	49.8
Guinea	GN	-15.1	7.1	-7.6	12.7
Guinea-Bissau	GW	-16.8	10.8	-13.6	12.7
Guyana	GY	-61.4	1.1	-56.4	8.6
Haiti	HT	-74.5	18.0	-71.6	20.1
Heard Island and McDonald Islands	HM	72.5	-53.2	73.9	-52.9
Honduras	HN	-89.4	12.9	-83.1	16.6
Hong Kong	CN	113.8	22.1	114.5	22.6
Howland Island	UM	-176.7	0.7	-176.6	0.9
Hungary	HU	16.1	45.7	23.0	48.6
Iceland	IS	-24.6	63.2	-13.4	66.6
India	IN	68.1	6.7	97.5	35.6
Indian Ocean	XX
Indonesia	ID	95.0	-11.1	141.1	6.0
Iran	IR	44.0	25.0	63.4	39.8
Iraq	IQ	38.7	28.9	48.6	37.4
Ireland	IE	-10.7	51.4	-6.0	55.5
Isle of Man	IM	-4.9	54.0	-4.3	54.5
Israel	IL	34.2	29.4	35.7	33.3
Italy	IT	6.6	35.4	18.6	47.1
Jamaica	JM	-78.4	17.7	-76.1	18.6
Jan Mayen	SJ	-9.1	70.8	-7.9	71.2
Japan	JP	122.9	24.0	125.5	26.0	126.7	24.2	145.9	45.6	144.8	20.5	145.0	20.6
Jarvis Island	UM	-160.1	-0.4	-160.0	-0.3
Jersey	JE	-2.3	49.1	-1.9	49.3
Johnston Atoll	UM	-169.6	16.7	-169.4	16.8
Jordan	JO	34.9	29.1	39.4	33.4
Juan de Nova Island	TF	42.6	-17.1	42.8	-17.0
Kazakhstan	KZ	46.4	40.9	87.4	55.5
Kenya	KE	33.9	-4.7	41.9	4.7
Kerguelen Archipelago	XX
Kingman Reef	UM	-162.4	6.3	-162.3	6.5
Kiribati	KI	172.6	-2.7	176.9	3.4
Kosovo	XK	19.9	41.7	21.8	43.3
Kuwait	KW	46.5	28.5	48.5	30.1
Kyrgyzstan	KG	69.2	39.1	80.3	43.3
Laos	LA	100.0	13.9	107.7	22.5
Latvia	LV	20.9	55.6	28.3	58.1
Lebanon	LB	35.1	33.0	36.7	34.7
Lesotho	LS	27.0	-30.7	29.5	-28.5
Liberia	LR	-11.5	4.3	-7.3	8.6
Libya	LY	9.3	19.5	25.2	33.2
Liechtenstein	LI	9.4	47.0	9.7	47.3
Lithuania	LT	20.9	53.9	26.9	56.5
Luxembourg	LU	5.7	49.4	6.6	50.2
Macau	CN	113.5	22.1	113.6	22.3
Macedonia	MK	20.4	40.8	23.1	42.4
Madagascar	MG	43.1	-25.7	50.5	-11.9
Malawi	MW	32.6	-17.2	36.0	-9.3
Malaysia	MY	98.9	1.2	104.6	6.8	109.5	0.8	119.3	7.4
Maldives	MV	72.6	-0.7	73.8	7.1
Mali	ML	-12.3	10.1	4.3	25.0
Malta	MT	14.1	35.8	14.6	36.1
Marshall Islands	MH	160.7	9.7	161.0	9.9	162.0	11.3	162.4	11.7	165.2	4.5	172.2	12.3	168.8	14.5	169.1	14.8
Martinique	MQ	-61.3	14.3	-60.8	14.9
Mauritania	MR	-17.1	14.7	-4.8	27.3
Mauritius	MU	57.3	-20.6	57.9	-19.9	59.5	-16.9	59.6	-16.7
Mayotte	YT	45.0	-13.0	45.3	-12.6
Mexico	MX	-118.4	14.5	-86.7	32.8
Micronesia	FM	138.0	9.4	138.2	9.7	139.6	9.7	140.6	10.1	147.0	7.3	147.1	7.4	149.3	6.6	149.4	6.8	151.5	7.1	152.1	7.5	153.5	5.2	153.9	5.6	157.1	5.7	158.4	7.1	159.7	6.1	160.8	6.7	162.9	5.2	163.1	5.4
Midway Islands	UM	-177.4	28.1	-177.3	28.3
Moldova	MD	26.6	45.4	30.2	48.5
Monaco	MC	7.3	43.7	7.5	43.8
Mongolia	MN	87.7	41.5	120.0	52.2
Montenegro	ME	18.4	41.8	20.4	43.6
Montserrat	MS	-62.3	16.6	-62.1	16.9
Morocco	MA	-13.2	27.6	-0.9	36.0
Mozambique	MZ	30.2	-26.9	40.9	-10.4
Myanmar	MM	92.1	9.6	101.2	28.6
Namibia	NA	11.7	-29.0	25.3	-16.9
Nauru	NR	166.8	-0.6	167.0	-0.5
Navassa Island	UM	-75.1	18.3	-75.0	18.5
Nepal	NP	80.0	26.3	88.2	30.5
Netherlands	NL	3.3	50.7	7.3	53.6
Netherlands Antilles	BQ	-69.2	11.9	-68.1	12.4	-63.3	17.4	-62.9	18.1
New Caledonia	NC	163.5	-22.8	169.0	-19.5
New Zealand	NZ	166.4	-48.1	178.6	-34.1
Nicaragua	NI	-87.7	10.7	-82.5	15.1
Niger	NE	0.1	11.6	16.0	23.6
Nigeria	NG	2.6	4.2	14.7	13.9
Niue	NU	-170.0	-19.2	-169.7	-18.9
Norfolk Island	NF	168.0	-29.2	168.1	-28.9
North Korea	KP	124.1	37.5	130.7	43.1
North Sea	XX
Northern Mariana Islands	MP	145.1	14.1	146.1	20.1
Norway	NO	4.6	57.9	31.2	71.2
Oman	OM	51.8	16.6	59.9	25.0
Pacific Ocean	XX
Pakistan	PK	60.8	23.6	77.9	37.1
Palau	PW	132.3	4.3	132.4	4.4	134.1	6.8	134.7	7.8
Palmyra Atoll	UM	-162.2	5.8	-162.0	5.9
Panama	PA	-83.1	7.1	-77.1	9.7
Papua New Guinea	PG	140.8	-11.7	156.0	-0.8	157.0	-4.9	157.1	-4.7	159.4	-4.7	159.5	-4.5
Paracel Islands	XX	111.1	15.7	112.9	17.2
Paraguay	PY	-62.7	-27.7	-54.2	-19.2
Peru	PE	-81.4	-18.4	-68.6	0.0
Philippines	PH	116.9	4.9	126.7	21.2
Pitcairn Islands	PN	-128.4	-24.5	-128.2	-24.3
Poland	PL	14.1	49.0	24.2	54.9
Portugal	PT	-31.3	39.3	-31.0	39.8	-28.9	38.3	-27.0	39.1	-25.9	36.9	-25.0	38.0	-17.3	32.4	-16.2	33.2	-16.1	30.0	-15.8	30.2	-9.5	36.9	-6.1	42.2
Puerto Rico	PR	-68.0	17.8	-65.2	18.6
Qatar	QA	50.7	24.4	52.5	26.2
Republic of the Congo	CG	11.2	-5.1	18.7	3.8
Reunion	RE	55.2	-21.4	55.9	-20.8
Romania	RO	20.2	43.6	29.7	48.3
Russia	RU	-180.0	41.1	-169.0	77.8	19.7	54.3	22.9	55.3	26.9	41.1	180.0	81.9
Rwanda	RW	28.8	-2.9	30.9	-1.0
Saint Helena	SH	-5.8	-16.1	-5.6	-15.8
Saint Kitts and Nevis	KN	-62.9	17.0	-62.5	17.5
Saint Lucia	LC	-61.1	13.7	-60.8	14.2
Saint Pierre and Miquelon	PM	-56.5	46.7	-56.1	47.2
Saint Vincent and the Grenadines	VC	-61.6	12.4	-61.1	13.4
Samoa	WS	-172.8	-14.1	-171.4	-13.4
San Marino	SM	12.4	43.8	12.6	44.0
Sao Tome and Principe	ST	6.4	-0.1	7.5	1.8
Saudi Arabia	SA	34.4	16.0	55.7	32.3
Senegal	SN	-17.6	12.3	-11.3	16.7
Serbia	RS	18.8	42.2	23.0	46.2
Seychelles	SC	50.7	-9.6	51.1	-9.2	52.7	-7.2	53.7	-5.1	55.2	-5.9	56.0	-3.7	56.2	-7.2	56.3	-7.1
Sierra Leone	SL	-13.4	6.9	-10.2	10.0
Singapore	SG	103.6	1.1	104.1	1.5
Slovakia	SK	16.8	47.7	22.6	49.7
Slovenia	SI	13.3	45.4	16.6	46.9
Solomon Islands	SB	155.5	-11.9	162.8	-5.0	165.6	-11.8	167.3	-9.8	168.8	-12.3	168.9	-12.2
Somalia	SO	40.9	-1.7	51.5	12.0
South Africa	ZA	16.4	-34.9	32.9	-22.1
South Georgia and the South Sandwich Islands	GS	-41.9	-53.7	-41.8	-53.6	-39.0	-55.1	-34.6	-53.9	-27.7	-59.5	-26.2	-56.2
South Korea	KR	125.0	33.1	129.6	38.7
Spain	ES	-18.2	27.6	-13.4	29.5	-9.3	35.1	4.4	43.8
Spratly Islands	XX	111.8	7.3	116.0	11.6
Sri Lanka	LK	79.6	5.9	81.9	9.9
Sudan	SD	21.8	8.6	38.9	23.2
Suriname	SR	-58.1	1.8	-53.9	6.1
Svalbard	SJ	10.4	76.4	30.4	80.9	31.4	80.0	33.5	80.4
Swaziland	SZ	30.7	-27.4	32.2	-25.7
Sweden	SE	10.9	55.3	24.2	69.1
Switzerland	CH	5.9	45.8	10.5	47.9
Syria	SY	35.5	32.3	42.4	37.4
Taiwan	TW	119.3	21.9	122.0	25.3
Tajikistan	TJ	67.3	36.6	75.2	41.1
Tanzania	TZ	29.3	-11.8	40.5	-0.9
Thailand	TH	97.3	5.6	105.7	20.5
Togo	TG	-0.2	6.1	1.9	11.2
Tokelau	TK	-172.6	-9.5	-171.1	-8.5
Tonga	TO	-176.3	-22.4	-174.5	-20.0
Trinidad and Tobago	TT	-62.0	10.0	-60.4	11.4
Tromelin Island	TF	54.5	-15.9	54.6	-15.8
Tunisia	TN	7.5	30.2	11.6	37.6
Turkey	TR	25.6	35.8	44.9	42.2
Turkmenistan	TM	52.4	35.1	66.7	42.8
Turks and Caicos Islands	TC	-72.5	21.1	-71.0	22.0
Tuvalu	TV	176.0	-9.5	179.9	-5.6
Uganda	UG	29.5	-1.5	35.1	4.3
Ukraine	UA	22.1	44.3	40.3	52.4
United Arab Emirates	AE	51.1	22.4	56.4	26.1
United Kingdom	UK	-8.7	49.7	1.8	60.8
Uruguay	UY	-58.5	-35.0	-53.0	-30.0
USA	US	-179.2	51.2	-129.9	71.4	-164.8	23.5	-164.6	23.6	-162.0	23.0	-161.9	23.1	-160.6	18.9	-154.8	22.3	-124.8	24.5	-66.9	49.4	172.4	52.3	174.2	53.1	175.8	52.3	176.0	52.4	177.1	51.3	179.8	52.2
Uzbekistan	UZ	55.9	37.1	73.2	45.7
Vanuatu	VU	166.5	-20.3	170.3	-13.0
Venezuela	VE	-73.4	0.7	-59.8	12.3
Viet Nam	VN	102.1	8.4	109.5	23.4
Virgin Islands	VI	-65.1	17.6	-64.5	18.5
Wake Island	UM	166.5	19.2	166.7	19.4
Wallis and Futuna	WF	-178.3	-14.4	-177.9	-14.2	-176.3	-13.4	-176.1	-13.2
West Bank	PS	34.8	31.3	35.6	32.6
Western Sahara	EH	-17.2	20.7	-8.6	27.7
Yemen	YE	41.8	12.1	54.6	19.0
Zambia	ZM	21.9	-18.1	33.8	-8.2
Zimbabwe	ZW	25.2	-22.5	33.1	-15.6
Australia: Australian Capital Territory	XX	148.7	-36.0	149.4	-35.1	150.5	-35.3	150.8	-35.1
Australia: Jervis Bay Territory	XX	150.5	-35.2	150.8	-35.1
Australia: New South Wales	XX	140.9	-37.6	153.7	-28.1	159.0	-31.8	159.3	-31.4
Australia: Northern Territory	XX	128.9	-26.1	138.0	-10.9
Australia: Queensland	XX	137.9	-29.2	153.6	-9.2
Australia: South Australia	XX	129.0	-38.1	141.1	-25.9
Australia: Tasmania	XX	143.8	-43.9	148.5	-39.1
Australia: Victoria	XX	140.9	-39.3	150.0	-33.9
Australia: Western Australia	XX	112.9	-35.2	129.0	-13.6
Canada: Alberta	XX	-120.1	49.0	-110.0	60.0
Canada: British Columbia	XX	-139.1	48.3	-114.0	60.0
Canada: Manitoba	XX	-102.0	49.0	-88.9	60.0
Canada: New Brunswick	XX	-69.1	44.4	-63.7	48.1
Canada: Newfoundland and Labrador	XX	-67.9	46.6	-52.6	60.7
Canada: Northwest Territories	XX	-136.5	60.0	-102.0	78.8
Canada: Nova Scotia	XX	-66.4	43.3	-59.6	47.3
Canada: Nunavut	XX	-121.1	58.1	-61.1	83.2	-79.3	56.4	-79.1	56.7
Canada: Ontario	XX	-95.2	41.6	-74.3	56.9
Canada: Prince Edward Island	XX	-64.5	45.9	-61.9	47.1
Canada: Quebec	XX	-80.9	44.9	-57.1	63.7
Canada: Saskatchewan	XX	-110.1	49.0	-101.3	60.0
Canada: Yukon	XX	-141.1	60.0	-123.7	69.7
China: Hainan	XX	108.6	18.1	111.3	20.2
Ecuador: Galapagos	XX	-92.1	-1.5	-89.2	1.7
France: Corsica	XX	8.5	41.3	9.6	43.1
Portugal: Azores	XX	-31.3	39.3	-31.0	39.8	-28.9	38.3	-27.0	39.1	-25.9	36.9	-25.0	38.0
Portugal: Madeira	XX	-17.3	32.4	-16.2	33.2	-16.1	30.0	-15.8	30.2
Spain: Canary Islands	XX	-18.2	27.6	-13.4	29.5
USA: Alabama	XX	-88.5	30.2	-84.8	35.1
USA: Alaska	XX	-179.2	51.2	-129.9	71.4	172.4	52.3	174.2	53.1	175.8	52.3	176.0	52.4	177.1	51.3	179.8	52.2
USA: Arizona	XX	-114.9	31.3	-109.0	37.1
USA: Arkansas	XX	-94.7	33.0	-89.6	36.5
USA: California	XX	-124.5	32.5	-114.1	42.1
USA: Colorado	XX	-109.1	36.9	-102.0	41.1
USA: Connecticut	XX	-73.8	40.9	-71.7	42.1
USA: Delaware	XX	-75.8	38.4	-75.0	39.9
USA: Florida	XX	-87.7	24.5	-79.7	31.1
USA: Georgia	XX	-85.7	30.3	-80.8	35.1
USA: Hawaii	XX	-164.8	23.5	-164.7	23.6	-162.0	23.0	-161.9	23.1	-160.6	18.9	-154.8	22.2
USA: Idaho	XX	-117.3	41.9	-111.0	49.1
USA: Illinois	XX	-91.6	36.9	-87.0	42.6
USA: Indiana	XX	-88.1	37.7	-84.7	41.8
USA: Iowa	XX	-96.7	40.3	-90.1	43.6
USA: Kansas	XX	-102.1	36.9	-94.5	40.1
USA: Kentucky	XX	-89.6	36.4	-81.9	39.2
USA: Louisiana	XX	-94.1	28.9	-88.8	33.1
USA: Maine	XX	-71.1	43.0	-66.9	47.5
USA: Maryland	XX	-79.5	37.8	-75.0	39.8
USA: Massachusetts	XX	-73.6	41.2	-69.9	42.9
USA: Michigan	XX	-90.5	41.6	-82.1	48.4
USA: Minnesota	XX	-97.3	43.5	-89.4	49.4
USA: Mississippi	XX	-91.7	30.1	-88.0	35.0
USA: Missouri	XX	-95.8	35.9	-89.1	40.7
USA: Montana	XX	-116.1	44.3	-104.0	49.1
USA: Nebraska	XX	-104.1	40.0	-95.3	43.1
USA: Nevada	XX	-120.1	35.0	-114.0	42.0
USA: New Hampshire	XX	-72.6	42.6	-70.6	45.4
USA: New Jersey	XX	-75.6	38.9	-73.8	41.4
USA: New Mexico	XX	-109.1	31.3	-103.0	37.0
USA: New York	XX	-79.8	40.4	-71.8	45.1
USA: North Carolina	XX	-84.4	33.8	-75.4	36.6
USA: North Dakota	XX	-104.1	45.9	-96.5	49.1
USA: Ohio	XX	-84.9	38.4	-78.8	43.0
USA: Oklahoma	XX	-103.1	33.6	-94.4	37.1
USA: Oregon	XX	-124.6	41.9	-116.4	46.3
USA: Pennsylvania	XX	-80.6	39.7	-74.6	42.3
USA: Rhode Island	XX	-71.9	41.1	-71.1	42.1
USA: South Carolina	XX	-83.4	32.0	-78.5	35.3
USA: South Dakota	XX	-104.1	42.4	-96.4	46.0
USA: Tennessee	XX	-90.4	34.9	-81.6	36.7
USA: Texas	XX	-106.7	25.8	-93.5	36.6
USA: Utah	XX	-114.1	36.9	-109.0	42.1
USA: Vermont	XX	-73.5	42.7	-71.4	45.1
USA: Virginia	XX	-83.7	36.5	-75.2	39.5
USA: Washington	XX	-124.8	45.5	-116.9	49.1
USA: West Virginia	XX	-82.7	37.2	-77.7	40.7
USA: Wisconsin	XX	-92.9	42.4	-86.2	47.4
USA: Wyoming	XX	-111.1	40.9	-104.0	45.1
USA: Alaska, Aleutian Islands	XX	-179.2	51.2	-163.0	55.5
)";

}  // namespace quorl
